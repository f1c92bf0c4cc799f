/*
 * Drives the drawing of parts by hand, with queued animation frames and made-up positions, since
 * the test page has no layout of its own. A part that is wanted shows at once, the others only
 * after frames have run.
 */
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { InTurn } from './InTurn.tsx';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it('leaves out what is too far away until the reader scrolls near it', () => {
  const frames: (() => void)[] = [];
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => frames.push(draw));
  const drawAll = () => {
    // Drawing one part may queue a frame for the next, so the length is read anew each time.
    while (frames.length > 0) act(() => frames.shift()!());
  };
  let scrolled = 0;
  vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockImplementation(function place(this: HTMLElement) {
    // Parts lie 5000 apart, so "far" is beyond the 3000 allowed until scrolling by 5000 brings it
    // to 0.
    const top = [...this.parentElement!.children].indexOf(this) * 5000 - scrolled;
    return new DOMRect(0, top, 100, 100);
  });
  const parts = ['near', 'far', 'further', 'asked for'].map((name) => (
    <InTurn key={name} name={name} height={100} within={3000} isWanted={name === 'asked for'}>
      {`${name} `}
    </InTurn>
  ));
  const { container } = render(parts);
  expect(container.textContent).toBe('asked for ');
  drawAll();
  expect(container.textContent).toBe('near asked for ');
  scrolled = 5000;
  document.dispatchEvent(new Event('scroll'));
  drawAll();
  expect(container.textContent).toBe('near far asked for ');
});
