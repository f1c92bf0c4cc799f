/*
 * Drives the hook through a small list in the DOM: arrow keys, changing items, and a search field
 * that keeps its focus. The last test covers the focus zones, using two mounted hooks and no list.
 */
import { act, cleanup, fireEvent, render, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { setCurrentZone } from '../actions/keybinding-context.ts';
import { focusNextZone, focusPreviousZone, focusZone, isZoneFocused, useFocusZone } from '../lib/focus/focus-zones.ts';
import { useRovingTabIndex, type RovingOptions } from './use-roving-tab-index.ts';

afterEach(() => {
  cleanup();
  setCurrentZone('chat');
});

function List({ onDraw, ...options }: Omit<RovingOptions<string>, 'getId'> & { onDraw?: () => void }) {
  const roving = useRovingTabIndex({ ...options, getId: (item) => item });
  // Runs during render, so the number of calls is the number of times the list was drawn.
  onDraw?.();
  return (
    <div {...roving.getContainerProps()}>
      <input />
      {options.items.map((item, index) => (
        <button key={item} type="button" {...roving.getItemProps(item, index)} />
      ))}
    </div>
  );
}

const press = (key: string, more = {}) => fireEvent.keyDown(document.activeElement!, { key, ...more });
const focus = (selector: string) => act(() => document.querySelector<HTMLElement>(selector)!.focus());
const tabStops = () => [...document.querySelectorAll('button[tabindex="0"]')].map(({ id }) => id);

it('moves the one tab stop without drawing the list again', () => {
  const [onDraw, onExtendSelection] = [vi.fn(), vi.fn()];
  render(<List items={['a', 'b', 'c']} onDraw={onDraw} onExtendSelection={onExtendSelection} />);
  focus('#item-a');
  press('ArrowUp');
  // From index 0 the step up wraps: (0 - 1 + 3) % 3 = 2, which is 'c'. With Shift the next step
  // gives (2 - 1 + 3) % 3 = 1, and that index goes to `onExtendSelection`.
  expect([document.activeElement?.id, ...tabStops()]).toEqual(['item-c', 'item-c']);
  press('ArrowUp', { shiftKey: true });
  expect(onExtendSelection.mock.calls).toEqual([[1]]);
  expect(onDraw).toHaveBeenCalledOnce();
});

it('follows the active row, and hands over to its neighbour when it goes', () => {
  const { rerender } = render(<List items={['a', 'b', 'c']} />);
  focus('#item-b');
  rerender(<List items={['new', 'a', 'b', 'c']} />);
  expect(tabStops()).toEqual(['item-b']);
  // 'b' was at index 2 by now. The index stays 2 when it goes, which is 'c' in the new list, and
  // the focus that fell to the body moves there.
  rerender(<List items={['new', 'a', 'c']} />);
  expect([document.activeElement?.id, ...tabStops()]).toEqual(['item-c', 'item-c']);
});

it('leaves a search field its focus and the keys of its text', () => {
  const [onActivate, onDelete] = [vi.fn(), vi.fn()];
  render(<List items={['a', 'b']} moveFocus={false} onActivate={onActivate} onDelete={onDelete} />);
  focus('input');
  for (const key of ['ArrowDown', 'Home', ' ', 'Backspace', 'Enter']) press(key);
  // ArrowDown went from 'a' to 'b'. Home belongs to the text, so it did not lead back to 'a', and
  // of the other keys just Enter reached the list.
  expect(document.querySelector('[aria-activedescendant="item-b"]')).not.toBeNull();
  expect(onActivate.mock.calls).toEqual([['b', 1]]);
  expect(onDelete).not.toHaveBeenCalled();
});

it('goes round the zones, but never into one that is not there', async () => {
  const [focusFirst, onBlur] = [vi.fn(), vi.fn()];
  const { result } = renderHook(() => useFocusZone({ zoneId: 'navigator', focusFirst, onBlur }));
  renderHook(() => useFocusZone({ zoneId: 'chat' }));
  act(focusNextZone);
  expect(isZoneFocused('chat')).toBe(true);
  act(focusPreviousZone);
  expect(result.current).toMatchObject({ isFocused: true, intent: 'keyboard', shouldMoveDOMFocus: true });
  // The request to move the DOM focus lapses by itself a little later, hence the polling.
  await expect.poll(() => result.current.shouldMoveDOMFocus).toBe(false);
  act(() => focusZone('chat', { intent: 'click' }));
  // The keyboard move into 'navigator' called `focusFirst` once, and the click into 'chat' then
  // called `onBlur` once.
  expect([focusFirst.mock.calls.length, onBlur.mock.calls.length]).toEqual([1, 1]);
});
