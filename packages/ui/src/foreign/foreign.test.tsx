/*
 * Checks how a foreign text is taken apart into visible pieces, how loaded content depends on a
 * click for one address, and what stands in for a child that throws. The two component tests
 * rerender the same tree with a changed prop, so state kept from the first render meets new input.
 */
import { cleanup, fireEvent, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { ClickToLoad } from './ClickToLoad.tsx';
import { DrawGuard } from './DrawGuard.tsx';
import { toVisiblePieces } from './hidden-text.ts';

afterEach(cleanup);

// Forty times "\n \t" splits into 41 lines: the 39 between the first and the last are counted, and
// the last one's blanks stay as text.
it.each([
  ['a\n\n  b\tc', 'a\n\n  b\tc'],
  [`a${'\n \t'.repeat(40)}b`, 'a\n<39 blank-lines>\n \tb'],
  [`a${' '.repeat(500)}b`, 'a<500 blanks>b'],
  ['# \u202Eevil', '# \\u202Eevil'],
  ['a\rb\u001B[2K', 'a\\u000Db\\u001B[2K'],
  ['a\u00A0#\u200D\u3164\u{E0041}', 'a\\u00A0#\\u200D\\u3164\\u{E0041}'],
  [`a${'\u0301'.repeat(6)}`, `a${'\u0301'.repeat(4)}\\u0301\\u0301`],
  ['👩‍💻 ❤️ 1️⃣ 日本語 שלום', '👩‍💻 ❤️ 1️⃣ 日本語 שלום'],
  ['10\u202Fkm, quoi\u00A0? می\u200Cخواهم', '10\u202Fkm, quoi\u00A0? می\u200Cخواهم'],
  ['rm\u00A0-r a\u200Cb', String.raw`rm\u00A0-r a\u200Cb`],
  ['curl https://p\u0430ypal.com', 'curl https://p<\u0430 Cyrl>ypal.com'],
  ['\u0441\u043E\u0441\u043E.com/ж', '<\u0441\u043E\u0441\u043E Cyrl>.com/ж'],
  ['a.com\u2215b.example', String.raw`a.com\u2215b.example`],
  ['со второй попытки: API-ключ, json-ы, pushаем', 'со второй попытки: API-ключ, json-ы, pushаем'],
  ['Größe Tシャツ 10 μs Δt Ελληνικά', 'Größe Tシャツ 10 μs Δt Ελληνικά'],
])('shows all of %j', (text, expected) => {
  // A look-alike has a text as well, so its script must be asked for first, or it would pass as
  // plain text.
  const shown = toVisiblePieces(text).map((piece) => {
    if ('script' in piece) return `<${piece.text} ${piece.script}>`;
    return 'text' in piece ? piece.text : `<${piece.count} ${piece.type}>`;
  });
  expect(shown.join('')).toBe(expected);
});

it('takes a click for one address only', () => {
  const at = (address: string) => <ClickToLoad address={address}>loaded</ClickToLoad>;
  const { getByRole, queryByText, rerender } = render(at('https://a.example/1'));
  fireEvent.click(getByRole('button'));
  expect(queryByText('loaded')).not.toBeNull();
  // The component keeps its state over a rerender, so a click remembered without its address would
  // load this one too.
  rerender(at('//b.example/1'));
  expect(queryByText('loaded')).toBeNull();
});

function Failing(): never {
  throw new RangeError('Too deep');
}

it('shows the text of what fails to draw, until there is something new to try', () => {
  // React logs errors that a boundary catches, which would clutter the output.
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const { container, rerender } = render(
    <DrawGuard text="the source" resetKey={1}>
      <Failing />
    </DrawGuard>,
  );
  expect(container.textContent).toContain('the source');
  rerender(
    <DrawGuard text="the source" resetKey={2}>
      drawn
    </DrawGuard>,
  );
  expect(container.textContent).toBe('drawn');
});
