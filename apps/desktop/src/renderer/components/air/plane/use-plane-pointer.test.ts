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
    const event = { detail, preventDefault: vi.fn(), stopPropagation: vi.fn() };
    for (const handle of handlers) handle(event as unknown as MouseEvent<Element, never>);
    return event.stopPropagation.mock.calls.length > 0;
  };
  expect(click(1)).toBe(false);
  view.x = x;
  expect(click(detail)).toBe(isIgnored);
});
