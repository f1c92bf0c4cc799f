import { onlyVisible } from '@velto/shared/utils/escape-hidden';
import { expect, it } from 'vitest';
import { escapeHiddenInMarkdown } from './hidden-text.ts';

it.each([
  ['keep \u202Eeteled', String.raw`keep \u202Eeteled`],
  ['&#x202E; &#8238; &#X200b', String.raw`\u202E \u202E \u200B`],
  ['# Plan\r\n- &#65; &#99999999;', '# Plan\n- &#65; &#99999999;'],
])('spells out what is hidden in the Markdown %j', (text, shown) => {
  expect(escapeHiddenInMarkdown(text)).toBe(shown);
});

it('keeps of a text only what can be seen', () => {
  const text = `Sum up 👩‍💻\u{E0041}\u{E0042}\u202E${' '.repeat(99)}this:${'\n \r'.repeat(99)}\n- 10\u00A0km\n\n- b`;
  expect(onlyVisible(text)).toBe('Sum up 👩‍💻 this:\n\n- 10\u00A0km\n\n- b');
});
