/*
 * Checks how very long Markdown is cut into chapters and how these reach the page. The first test
 * calls `cutIntoChapters` directly; the others render `Markdown` with `requestAnimationFrame`
 * stubbed, so that later chapters come when the test runs a frame, or not at all. Numbered
 * headings show which parts are drawn and in what order.
 */
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { cutIntoChapters } from './chapters.ts';
import { Markdown } from './Markdown.tsx';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const section = `## A section\n\n${'Some **bold** words and `code`. '.repeat(20)}\n\n- a point\n- another\n\n`;
const formula = String.raw`So $$\frac{-b \pm \sqrt{b^2 - 4ac}}{2a}$$ follows.` + '\n\n';

// The counts follow from the cost, which is the characters plus 100 for a line. A heading of 5
// characters costs 105, so 190 of them fit in 20,000 and 5000 need 27 chapters. Characters count
// tenfold beside a formula, which makes about 600 for each, and 400 need 13. The block of code
// costs far more than a chapter, but is never cut.
it.each([
  ['a long report', section.repeat(60), 1],
  ['thousands of headings', '# a\n\n'.repeat(5000), 27],
  ['hundreds of formulas', formula.repeat(400), 13],
  ['one long block of code', `\`\`\`\n${'a\n\n'.repeat(20_000)}\`\`\``, 1],
])('draws %s in as many chapters as it needs, and loses none of it', (_, text, count) => {
  const chapters = cutIntoChapters(text);
  expect([chapters.length, chapters.join('') === text]).toEqual([count, true]);
});

const headings = (count: number) => Array.from({ length: count }, (_, index) => `# ${index}\n\n`).join('');

it('draws the later chapters one after the other, each in a frame of its own', () => {
  const frames: (() => void)[] = [];
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => frames.push(draw));
  const text = headings(1200);
  const { container } = render(<Markdown>{text}</Markdown>);
  const numbers = () => [...container.querySelectorAll('h1')].map((heading) => Number(heading.textContent));
  const atOnce = numbers().length;
  let asked = 0;
  act(() => {
    // `asked` is read before `act` flushes the update: a frame must not ask for the next one
    // itself, but leave that until its chapter is drawn.
    frames.shift()!();
    asked = frames.length;
  });
  const soon = numbers().length;
  expect([atOnce < 1000, asked, soon > atOnce, soon < 1200]).toEqual([true, 0, true, true]);
  while (frames.length > 0) act(() => frames.shift()!());
  expect(numbers()).toEqual([...Array(1200).keys()]);
});

it('keeps the room of a chapter that was drawn before, so that its reader finds the place again', () => {
  vi.stubGlobal('requestAnimationFrame', () => 1);
  vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(777);
  const text = '# Another\n\n'.repeat(1200);
  const drawText = () => render(<Markdown>{text}</Markdown>);
  const rooms = () =>
    [...drawText().container.querySelectorAll<HTMLElement>('[style]')].map(({ style }) => style.height);
  expect(rooms()).not.toContain('777px');
  cleanup();
  // The measured height has to outlive the unmounting, since `cleanup` has removed the first
  // drawing.
  expect(rooms()[0]).toBe('777px');
});

it('draws little of a long text at once, and keeps all that was there before it grew long', () => {
  vi.stubGlobal('requestAnimationFrame', () => 1);
  const long = render(<Markdown>{headings(1200)}</Markdown>);
  expect(long.container.querySelectorAll('h1').length).toBeLessThan(300);
  // 900 headings cost about 96,000 and are drawn whole; 1200 cost about 128,000, which is past the
  // limit of 100,000.
  const growing = render(<Markdown>{headings(900)}</Markdown>);
  const before = [...growing.container.querySelectorAll('h1')];
  growing.rerender(<Markdown>{headings(1200)}</Markdown>);
  expect([before.length, before.every((heading) => heading.isConnected)]).toEqual([900, true]);
});
