/*
 * Runs the handlers of ignoreStrayClicks on bare fake events and takes a call of stopPropagation
 * as the sign that a click was ignored. The table varies whether the view has moved and the click
 * count; the last test keeps the view still and varies what lies under the pointer.
 */
import type { MouseEvent } from 'react';
import { expect, it, vi } from 'vitest';
import { ignoreStrayClicks } from './use-plane-pointer.ts';

it.each([
  ['after the first has moved the view', 100, 2, true],
  ['where the first was', 0, 2, false],
  ['after a pause', 100, 1, false],
])('a second click %s is ignored: %s', (_when, x, detail, isIgnored) => {
  const view = { x: 0, y: 0, zoom: 1 };
  const handlers = Object.values(ignoreStrayClicks(() => view));
  const click = (detail: number) => {
    // Without a target neither click counts as one on the ground, so here only the view and the
    // click count decide.
    const event = { detail, preventDefault: vi.fn(), stopPropagation: vi.fn() };
    for (const handle of handlers) handle(event as unknown as MouseEvent<Element, never>);
    return event.stopPropagation.mock.calls.length > 0;
  };
  expect(click(1)).toBe(false);
  // The same object is changed in place. The move is still noticed, because the handlers keep the
  // view of the first click as a JSON string.
  view.x = x;
  expect(click(detail)).toBe(isIgnored);
});

it('a second click that falls through to the ground, as the card is drawn anew, makes no chat', () => {
  const { onMouseDownCapture, onDoubleClickCapture } = ignoreStrayClicks(() => ({ x: 0, y: 0, zoom: 1 }));
  const [card, ground] = ['', 'react-flow__pane'].map((className) =>
    Object.assign(document.createElement('div'), { className }),
  );
  // The mousedown notes whether the first press met the ground, and the double click is held
  // against that.
  const isIgnored = (first?: Element, second?: Element) => {
    const stopPropagation = vi.fn();
    const event = { preventDefault: vi.fn(), stopPropagation };
    const fire = (handle: typeof onMouseDownCapture, fields: object) =>
      handle?.({ ...event, ...fields } as unknown as MouseEvent<Element, never>);
    fire(onMouseDownCapture, { type: 'mousedown', detail: 1, target: first });
    fire(onDoubleClickCapture, { type: 'dblclick', detail: 2, target: second });
    return stopPropagation.mock.calls.length > 0;
  };
  expect([isIgnored(card, ground), isIgnored(ground, ground)]).toEqual([true, false]);
});
