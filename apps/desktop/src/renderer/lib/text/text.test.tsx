/*
 * Runs the text helpers on small inputs and compares their output: mentions, search matches, typed
 * sequences and slugs.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, it } from 'vitest';
import { findMentionMatches, removeMention } from './mentions.ts';
import { cutToMatch, highlightMatch } from './highlight-match.tsx';
import { slugify } from './slugify.ts';
import { applySmartTypography } from './smart-typography.ts';

it.each([
  ['[skill:My Workspace:commit] please', 'please'],
  ['- a [skill:commit]\n    code  [skill:other]', '- a\n    code  [skill:other]'],
  ['a [skill:commit]b [skill:commit] c', 'a b c'],
])('takes the mention out of %j and nothing else', (text, expected) => {
  expect(removeMention(text, 'skill', 'commit')).toBe(expected);
});

it('finds known mentions in the order of the text', () => {
  const found = findMentionMatches('[file:a b.md][skill:no] [source:git] [skill:w.s:commit]', ['commit'], ['git']);
  expect(found.map(({ id }) => id)).toEqual(['a b.md', 'git', 'commit']);
});

// 'İ' becomes two code units in lower case, so positions taken from a lower-cased copy would be
// one too far. '-(b' has to match literally, and a blank query marks nothing.
it.each([
  ['İstanbul alpha ALPHA', 'alpha', 'İstanbul [alpha] [ALPHA]'],
  ['a-(b) axb', '-(b', 'a[-(b]) axb'],
  ['a b', ' ', 'a b'],
])('marks in %j what %j matches', (text, query, expected) => {
  const html = renderToStaticMarkup(highlightMatch(text, query));
  expect(html.replaceAll(/<mark.*?>/g, '[').replaceAll('</mark>', ']')).toBe(expected);
});

it('begins a found text near its match', () => {
  const text = 'The order goes from the click to the invoice (paid).';
  expect(cutToMatch(text, 'Invoice (')).toBe('…click to the invoice (paid).');
  expect(cutToMatch(text, 'order')).toBe(text);
});

// The bar stands for the cursor. In 'a --> ' the text before it ends in '->' and a space, so only
// these two signs become an arrow and the first dash stays.
it.each([
  ['<-> |', '↔ |'],
  ['a --> |b', 'a -→ |b'],
  ['`a != |', '`a != |'],
  ['```\n-- |', '```\n-- |'],
  ['```x``` ... |', '```x``` … |'],
  ['->\t|', '->\t|'],
])('sets %j as %j', (typed, expected) => {
  const { text, cursor } = applySmartTypography(typed.replace('|', ''), typed.indexOf('|'));
  expect(`${text.slice(0, cursor)}|${text.slice(cursor)}`).toBe(expected);
});

// Blanks and '_' become dashes first, giving '-my-café---2!-'; then 'é' and '!' drop out, runs of
// dashes shrink to one and the outer ones go.
it('makes a slug of a name', () => expect(slugify(' My_Café - 2! ')).toBe('my-caf-2'));
