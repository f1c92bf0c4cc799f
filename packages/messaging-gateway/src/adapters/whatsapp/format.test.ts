import { expect, it } from 'vitest';
import { formatForWhatsApp } from './format.ts';

it.each([
  ['# **Title**\n**bold** ~~gone~~', '*Title*\n*bold* ~gone~'],
  ['[docs](https://x.test/a)', 'docs (https://x.test/a)'],
  ['```\n# **code**\n``` `**too**` src/**/a/**', '```\n# **code**\n``` `**too**` src/**/a/**'],
])('formats %j', (markdown, text) => {
  expect(formatForWhatsApp(markdown)).toBe(text);
});
