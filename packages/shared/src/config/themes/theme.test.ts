/*
 * Pins down the pure functions of `theme.ts`: the conversion of hex colours, the fallbacks in the
 * generated CSS, and which keys a merge takes over.
 */
import { expect, it } from 'vitest';
import { hexToRgbValues, mergeThemes, themeToCSS } from './theme.ts';

// 255 * 0.7 is 178.5 and rounds up to 179. 0x2d is 45, and 45 * 0.7 lands just below 31.5 in
// floating point, hence 31.
it.each([
  ['#FFFFFF', 0.7, '179, 179, 179'],
  ['2d2d2d', 0.7, '31, 31, 31'],
  ['#fa0', 1, '255, 170, 0'],
  ['#ffff', 1, null],
  ['oklch(0.5 0.1 20)', 1, null],
])('hexToRgbValues(%s, %s) is %s', (hex, factor, expected) => {
  expect(hexToRgbValues(hex, factor)).toBe(expected);
});

it('falls back to the background for every surface', () => {
  const surfaces = (value: string) =>
    ['paper', 'navigator', 'input', 'popover', 'popover-solid'].map((name) => `--${name}: ${value};`);
  // An unset background gets no declaration, since `--background: var(--background)` would refer
  // to itself.
  expect(themeToCSS({}, true).split('\n  ')).toEqual([...surfaces('var(--background)'), '--theme-mode: solid;']);
  const theme = { background: '#111111', accent: '#fff', dark: { accent: '#000000' }, mode: 'scenic' } as const;
  expect(themeToCSS(theme, true).split('\n  ')).toEqual([
    '--background: #111111;',
    '--accent: #000000;',
    '--accent-rgb: 0, 0, 0;',
    ...surfaces('#111111'),
    '--theme-mode: scenic;',
  ]);
});

it('merges colours only, light and dark apart', () => {
  const base = { name: 'Base', accent: 'a', dark: { accent: 'b' } };
  const override = { name: 'Other', background: 'c', dark: { background: 'd' } };
  expect(mergeThemes(base, override)).toEqual({
    name: 'Base',
    accent: 'a',
    background: 'c',
    dark: { accent: 'b', background: 'd' },
  });
  // `toBe` shows that the base's `dark` is shared, not copied, when the override has none.
  expect(mergeThemes(base, { accent: 'x' }).dark).toBe(base.dark);
});
