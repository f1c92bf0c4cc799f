/*
 * Mounts thirty pages and plays a scroll through them, with a fake IntersectionObserver telling
 * each when it is near. Which pages are held is read from the buttons still in the document.
 */
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { WhileNear } from './WhileNear.tsx';

afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('holds the pages near the view, the last ones that left it, and those that somebody worked in', () => {
  vi.useFakeTimers();
  const tellers: ((isIntersecting: boolean) => void)[] = [];
  vi.stubGlobal('IntersectionObserver', function observer(tell: (changes: object[]) => void) {
    // Each page makes one observer, in the order of the pages, so tellers[5] speaks for page 5.
    tellers.push((isIntersecting) => tell([{ isIntersecting }]));
    return { observe: () => undefined, disconnect: () => undefined };
  });
  const pages = Array.from({ length: 30 }, (_, index) => (
    <WhileNear key={index} className="page">
      <button type="button">{index}</button>
    </WhileNear>
  ));
  const { container } = render(pages);
  const shown = () => Array.from(container.querySelectorAll('button'), ({ textContent }) => Number(textContent));
  const move = (index: number, isNear: boolean) => act(() => tellers[index]!(isNear));
  const rest = () => act(() => void vi.advanceTimersByTime(1000));

  for (let index = 0; index < 10; index++) {
    move(index, true);
    rest();
    // Only the first click takes the focus from the window.
    if (index === 2) {
      for (const [page, event] of ['blur', 'pointerout', 'none'].entries()) {
        container.querySelectorAll('button')[page]!.focus();
        dispatchEvent(new Event(event));
      }
    }
    if (index > 0) move(index - 1, false);
  }
  // Page 9 is near, 5 to 8 are the last four that left, and 0 to 2 had the focus; 3 and 4 are
  // gone.
  expect(shown()).toEqual([0, 1, 2, 5, 6, 7, 8, 9]);

  // Somebody drags the scroll bar to the end.
  for (let index = 10; index < 30; index++) {
    move(index, true);
    // Without a rest in between, pages 10 to 28 pass too fast to take a place. Only 9 joins the
    // last four that left, and 5 goes for it.
    move(index - 1, false);
  }
  rest();
  expect(shown()).toEqual([0, 1, 2, 6, 7, 8, 9, 29]);
});
