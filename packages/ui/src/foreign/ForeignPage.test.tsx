/*
 * Checks when a page is taken away for stopping the window's drawing, and when it stays. Time is a
 * fake clock on which an animation frame takes frameMs, and the tests themselves tell the watch
 * which page is in view. They then let time pass and look at which iframes are left. Paused pages
 * are remembered outside the components, in a store and in localStorage, so both are reset after
 * each test.
 */
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PlatformProvider } from '../platform/PlatformContext.tsx';
import { ForeignPage } from './ForeignPage.tsx';
import { nameOfPage } from './paused-pages.ts';

const drawing = { isBusy: vi.fn<() => Promise<boolean>>(), beginAnew: vi.fn<() => Promise<boolean>>() };
let views: Map<Element, (isIntersecting: boolean) => void>;
/** How long the browser takes for each frame. */
let frameMs: number;

beforeEach(() => {
  vi.useFakeTimers();
  drawing.isBusy.mockReset().mockResolvedValue(true);
  drawing.beginAnew.mockReset().mockResolvedValue(true);
  views = new Map();
  frameMs = 16;
  // Reads frameMs at each request, so a new value counts from the next frame on and not for one
  // already under way.
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => setTimeout(draw, frameMs));
  vi.stubGlobal('IntersectionObserver', function observer(tell: (changes: object[]) => void) {
    const observe = (element: Element) => {
      if (element instanceof HTMLIFrameElement) views.set(element, (isIntersecting) => tell([{ isIntersecting }]));
      // All stand near the view.
      else tell([{ isIntersecting: true }]);
    };
    return { observe, disconnect: () => undefined };
  });
});

afterEach(async () => {
  cleanup();
  // Frames are quick again before the timers run out, so that whatever still waits for one can
  // end.
  frameMs = 16;
  await vi.runAllTimersAsync();
  // First, since the frames of a fake clock would come back otherwise, and no later file would get any.
  vi.unstubAllGlobals();
  vi.useRealTimers();
  localStorage.clear();
  // Emptying the storage alone doesn't tell the loaded store, and a page paused in one test could
  // stay so in the next.
  fromAnotherWindow();
});

/**
 * A browser tells only the other windows of a change in the storage, so the tests send the event
 * themselves.
 */
const fromAnotherWindow = () => dispatchEvent(new StorageEvent('storage', { key: 'velto-paused-pages' }));
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

/**
 * The text is also the title, and the page's name is made from it: the same text shown again is
 * the same page to the store.
 */
function show(...texts: string[]) {
  const pages = texts.map((text) => <ForeignPage key={text} text={text} title={text} srcDoc="" />);
  const shown = render(<PlatformProvider actions={{ drawing }}>{pages}</PlatformProvider>);
  act(() => void vi.advanceTimersByTime(texts.length * 100));
  const titles = () => Array.from(shown.container.querySelectorAll('iframe'), ({ title }) => title);
  const scroll = (text: string, isInView: boolean) => views.get(shown.getByTitle(text))!(isInView);
  return { ...shown, titles, scroll };
}

it('takes away the pages in view when no frame comes, also when they open again, until they are asked for', async () => {
  const { titles, scroll, unmount } = show('heavy', 'beside it', 'below');
  scroll('heavy', true);
  scroll('beside it', true);
  await pass(60_000);
  expect(titles()).toHaveLength(3);
  // The next frame would take 5 s, so after 2 s the pages in view are gone without a late frame
  // having come.
  frameMs = 5000;
  await pass(2000);
  expect(titles()).toEqual(['below']);
  expect(drawing.beginAnew).toHaveBeenCalledOnce();
  unmount();
  const again = show('heavy', 'beside it');
  expect(again.titles()).toEqual([]);
  act(() => again.getAllByRole('button')[1]!.click());
  await pass(100);
  expect(again.titles()).toEqual(['beside it']);
});

it('holds all pages back once the drawing can be freed no more, and frees nothing that freed itself', async () => {
  const { titles, scroll, getAllByRole } = show('slow', 'endless', 'below');
  // Frames still come, each after 1.3 s: the slow page goes, but the drawing has freed itself and
  // beginAnew isn't called.
  frameMs = 1300;
  scroll('slow', true);
  await pass(4000);
  expect([titles(), drawing.beginAnew.mock.calls]).toEqual([['endless', 'below'], []]);
  // From here on the drawing can't be freed, so the page below goes too, although it never came
  // into view.
  drawing.beginAnew.mockResolvedValue(false);
  frameMs = 5000;
  scroll('endless', true);
  await pass(2000);
  expect(titles()).toEqual([]);
  act(() => getAllByRole('button').at(-1)!.click());
  await pass(100);
  expect(titles()).toEqual(['below']);
});

it('pauses a page that stopped another window', () => {
  const { titles } = show('in both');
  const stored = { names: [nameOfPage('in both')] };
  localStorage.setItem('velto-paused-pages', JSON.stringify(stored));
  act(() => void fromAnotherWindow());
  expect(titles()).toEqual([]);
});

// With 1e5 ms for a frame, none comes within the 20 s that pass, and yet the page stays in those
// two rows.
it.each([
  ['each frame takes a busy machine long', true, () => (frameMs = 350)],
  ['the window is hidden', true, () => vi.spyOn(document, 'hidden', 'get').mockReturnValue(true) && (frameMs = 1e5)],
  ['the screen is off', true, () => drawing.isBusy.mockResolvedValue(false) && (frameMs = 1e5)],
  ['it stops the window for a second now and then', false, () => vi.stubGlobal('requestAnimationFrame', pulsing)],
])('when %s, the page stays: %s', async (name, stays, begin) => {
  const { titles, scroll } = show(name);
  begin();
  scroll(name, true);
  await pass(20_000);
  expect(titles()).toEqual(stays ? [name] : []);
});

let frames = 0;
/**
 * Frames 0, 5, 10 and so on take a second, the four between them 16 ms each: a round of 1064 ms,
 * repeated through the 20 s.
 */
const pulsing = (draw: () => void) => setTimeout(draw, frames++ % 5 ? 16 : 1000);

it('frees the window also when somebody has left the page by then', async () => {
  const { scroll, unmount } = show('left');
  frameMs = 5000;
  scroll('left', true);
  // The page leaves after 0.5 s, yet by 2 s the drawing is begun anew, and the same text is paused
  // when it opens again.
  await pass(500);
  unmount();
  await pass(1500);
  expect(drawing.beginAnew).toHaveBeenCalledOnce();
  expect(show('left').titles()).toEqual([]);
});

it('goes on watching after an outage in which nobody could tell whether it draws', async () => {
  const { titles, scroll } = show('heavy');
  // Only the first question fails; later ones get the answer true from beforeEach.
  drawing.isBusy.mockRejectedValueOnce(new Error('Not connected'));
  frameMs = 5000;
  scroll('heavy', true);
  await pass(5000);
  expect(titles()).toEqual([]);
});

it('looks at nothing while no page is in view', async () => {
  const { scroll } = show('scrolled away');
  scroll('scrolled away', true);
  await pass(1000);
  scroll('scrolled away', false);
  await pass(1000);
  // Frames are timers here, so a further request for one would show in this count.
  expect(vi.getTimerCount()).toBe(0);
});
