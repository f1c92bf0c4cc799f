import { act, cleanup, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PlatformProvider } from '../platform/PlatformContext.tsx';
import { ForeignPage } from './ForeignPage.tsx';
import { nameOfPage, PausedPages } from './paused-pages.ts';

const onDrawAnew = vi.fn();
let views: Map<Element, (isIntersecting: boolean) => void>;
/** How long the browser takes for each frame. */
let frameMs: number;

beforeEach(() => {
  vi.useFakeTimers();
  onDrawAnew.mockReset();
  views = new Map();
  frameMs = 16;
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => setTimeout(draw, frameMs));
  vi.stubGlobal('IntersectionObserver', function observer(tell: (changes: object[]) => void) {
    const observe = (frame: Element) => views.set(frame, (isIntersecting) => tell([{ isIntersecting }]));
    return { observe, disconnect: () => undefined };
  });
});

afterEach(() => {
  cleanup();
  vi.runOnlyPendingTimers();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  localStorage.clear();
});

const pass = (ms: number) => act(() => vi.advanceTimersByTime(ms));

function show(...texts: string[]) {
  const pages = texts.map((text) => <ForeignPage key={text} text={text} title={text} srcDoc="" />);
  const shown = render(<PlatformProvider actions={{ onDrawAnew }}>{pages}</PlatformProvider>);
  const titles = () => Array.from(shown.container.querySelectorAll('iframe'), ({ title }) => title);
  const scroll = (text: string, isInView: boolean) => views.get(shown.getByTitle(text))!(isInView);
  return { ...shown, titles, scroll };
}

it('takes away the pages in view when no frame comes, also when they open again, until they are asked for', () => {
  const { titles, scroll, unmount } = show('heavy', 'beside it', 'below');
  scroll('heavy', true);
  scroll('beside it', true);
  pass(60_000);
  expect(titles()).toHaveLength(3);
  frameMs = 60_000;
  pass(2000);
  expect(titles()).toEqual(['below']);
  expect(onDrawAnew).toHaveBeenCalledOnce();
  // As after a restart.
  expect(new PausedPages().has(nameOfPage('heavy'))).toBe(true);
  unmount();
  const again = show('heavy', 'beside it');
  expect(again.titles()).toEqual([]);
  act(() => again.getAllByRole('button')[1]!.click());
  expect(again.titles()).toEqual(['beside it']);
});

it.each([
  ['each frame takes a busy machine long', () => (frameMs = 350), true],
  ['the window is hidden', () => vi.spyOn(document, 'hidden', 'get').mockReturnValue(true) && (frameMs = 1e9), true],
  ['it stops the window for a second now and then', () => vi.stubGlobal('requestAnimationFrame', pulsing), false],
])('when %s, the page stays: %s', (name, begin, stays) => {
  const { titles, scroll } = show(name);
  begin();
  scroll(name, true);
  pass(20_000);
  expect(titles()).toEqual(stays ? [name] : []);
});

let frames = 0;
const pulsing = (draw: () => void) => setTimeout(draw, frames++ % 5 ? 16 : 1000);

it('frees the window also when somebody has left the page by then', () => {
  const { scroll, unmount } = show('left');
  frameMs = 60_000;
  scroll('left', true);
  pass(500);
  unmount();
  pass(1500);
  expect(onDrawAnew).toHaveBeenCalledOnce();
  expect(show('left').titles()).toEqual([]);
});

it('looks at nothing while no page is in view', () => {
  const { scroll } = show('scrolled away');
  scroll('scrolled away', true);
  pass(1000);
  scroll('scrolled away', false);
  pass(1000);
  expect(vi.getTimerCount()).toBe(0);
});
