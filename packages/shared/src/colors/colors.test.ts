/*
 * Tests the colour helpers with tables of inputs: which texts count as system or CSS colours, what
 * the schema says about bad values, how older values migrate and which CSS a colour resolves to.
 * Several cases sit on both sides of a limit, such as foreground/100 and foreground/101.
 */
import { expect, it } from 'vitest';
import { resolveEntityColor } from './display.ts';
import { isValidCSSColor, isValidSystemColor } from './entity-color.ts';
import { migrateColorValue } from './migration.ts';
import { EntityColorSchema } from './schema.ts';

it.each([
  [isValidSystemColor, ['accent', 'foreground/100', 'accent/0'], ['foreground/101', 'Accent', 'warning', 'accent/']],
  [
    isValidCSSColor,
    ['#ABC', '#aabbccdd', 'oklch(0.7 0.15 20 / 50%)', 'rgb(300, 0, 0)', 'hsla(1, 2%, 3%, 0.5)'],
    ['#abcd', 'rgb(1 2 3)', 'oklch(70% 0.1 20)', 'RGB(1,2,3)', 'red', '#ABC\n'],
  ],
])('%o', (check, good, bad) => {
  // Filtering for the misjudged values makes a failure show them, where a plain boolean would not.
  expect(good.filter((value) => !check(value))).toEqual([]);
  expect(bad.filter((value) => check(value))).toEqual([]);
});

it.each([
  ['accent', []],
  [{ light: '#EF4444' }, []],
  ['#EF4444', ['Invalid color "#EF4444"']],
  [{ light: '#EF4444', dark: null }, ['Invalid "dark" color "null"']],
  [{ light: 'red', dark: 5 }, ['Invalid "light" color "red"', 'Invalid "dark" color "5"']],
  [{}, ['Custom color object requires a "light" field']],
  [null, ['Invalid color value (got object)']],
])('explains what is wrong with %j', (value, expected) => {
  // A valid value has no error, so the empty fallback lets the same assertion cover the good
  // cases.
  const messages = EntityColorSchema.safeParse(value).error?.issues.map((issue) => issue.message) ?? [];
  // The texts are fragments, but the number and order of the messages must match: { light: 'red',
  // dark: 5 } needs two, light first.
  expect(messages).toEqual(expected.map((start) => expect.stringContaining(start)));
});

it.each([
  ['text-error', 'destructive'],
  ['text-foreground/30', 'foreground/30'],
  ['#AABBCCDD', { light: '#AABBCCDD' }],
  ['#ABC', undefined],
  ['accent', undefined],
  [{ light: 'text-error' }, undefined],
])('migrates %j to %j', (old, expected) => {
  expect(migrateColorValue(old)?.migrated).toEqual(expected);
});

it('follows the theme for system colours and the mode for custom ones', () => {
  expect(resolveEntityColor('accent', true)).toBe('var(--accent)');
  expect(resolveEntityColor('foreground/50', false)).toContain('var(--foreground) 50%');
  expect(resolveEntityColor({ light: '#111111', dark: '#eeeeee' }, true)).toBe('#eeeeee');
  expect(resolveEntityColor({ light: '#111111' }, false)).toBe('#111111');
});

it.each([{ light: 'url(https://host.example/?secret)' }, { light: '#fff', dark: '#000) url("//host.example' }, {}])(
  'lets no colour load anything: %j',
  (color) => {
    // The cast is needed for {}, which lacks the required light colour. In the second case light
    // is fine, but dark mode picks the bad dark value.
    expect(resolveEntityColor(color as { light: string }, true)).toBe('var(--foreground)');
  },
);
