/*
 * Checks which rows of a long list are drawn: by length, by selection, by nearness to the view,
 * and by key in a menu. The intersection observer is replaced, so the tests decide what comes
 * near.
 */
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { LongList } from './LongList.tsx';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Each row is one `i`, so counting them tells what is drawn.
 */
const list = (length: number, selectedRow?: number, isGapless?: boolean) => (
  <LongList rowHeight={20} selectedRow={selectedRow} isGapless={isGapless}>
    {Array.from({ length }, (_, row) => (
      <i key={row}>{row}</i>
    ))}
  </LongList>
);

it('leaves a list of ordinary length as it is', () => {
  const { container } = render(list(100));
  // 100 rows are the most that stay uncut, without any element around them.
  expect(container.querySelectorAll(':scope > i')).toHaveLength(100);
});

it.each([
  ['what the view has come to', false, [50, 0, 50, 0, 0]],
  ['a menu down to where the view has come', true, [50, 50, 50, 0, 0]],
])('draws what is selected and %s, and keeps the room of the rest', (_name, isGapless, reached) => {
  // Keeps a callback for each observed part, to bring just that one near.
  const approaches = new Map<Element, () => void>();
  vi.stubGlobal('IntersectionObserver', function observer(tell: (entries: object[]) => void) {
    const observe = (place: Element) => approaches.set(place, () => tell([{ isIntersecting: true }]));
    return { observe, disconnect: () => undefined };
  });
  const { container, rerender } = render(list(220, -1, isGapless));
  const drawn = () => Array.from(container.children, (part) => part.childElementCount);
  // 220 rows make four parts of 50 and one of 20. The last, undrawn, keeps 20 times 20 pixels.
  expect(drawn()).toEqual([50, 0, 0, 0, 0]);
  expect((container.lastElementChild as HTMLElement).style.height).toBe('400px');
  // Row 219 is number 19 of the last part, which is drawn only while it holds the selection.
  rerender(list(220, 219, isGapless));
  expect(drawn()).toEqual([50, 0, 0, 0, 20]);
  // The third part comes near. Without gaps, the second has to be drawn with it.
  act(() => approaches.get(container.children[2]!)!());
  rerender(list(220, -1, isGapless));
  expect(drawn()).toEqual(reached);
});

it.each([
  ['End', 220, 220],
  ['b', 220, 220],
  ['ArrowDown', 220, 50],
  ['End', 5000, 50],
])('draws a menu whole for a key that looks through all of it: %s in %i rows', (key, length, drawn) => {
  // This observer never reports anything, so only the key can draw more.
  vi.stubGlobal('IntersectionObserver', function observer() {
    return { observe: () => undefined, disconnect: () => undefined };
  });
  const { container } = render(<div role="menu">{list(length, -1, true)}</div>);
  let found = 0;
  // As the menu's own handler does, after ours.
  container.addEventListener('keydown', () => (found = container.querySelectorAll('i').length));
  // The menu hears the key on its way down, the container on its way up. By then all 220 rows must
  // be there; 5000 are too many to draw at once.
  act(() => void container.querySelector('i')!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true })));
  expect(found).toBe(drawn);
});
