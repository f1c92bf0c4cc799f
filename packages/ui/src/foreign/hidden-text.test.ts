import { expect, it } from 'vitest';
import { escapeHiddenInMarkdown } from './hidden-text.ts';

it.each([
  ['keep \u202Eeteled', String.raw`keep \u202Eeteled`],
  ['&#x202E; &#8238; &#X200b', String.raw`\u202E \u202E \u200B`],
  ['# Plan\r\n- &#65; &#99999999;', '# Plan\n- &#65; &#99999999;'],
])('spells out what is hidden in the Markdown %j', (text, shown) => {
  expect(escapeHiddenInMarkdown(text)).toBe(shown);
});
