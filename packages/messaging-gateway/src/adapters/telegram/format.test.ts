/*
 * Pins down the exact HTML that the formatter makes of Markdown, then lists texts that must come
 * back unchanged because their marks belong to names, sums, globs or addresses.
 */
import { expect, it } from 'vitest';
import { formatForTelegram } from './format.ts';

// Of 2000 "# " pairs the first is the heading mark and 1999 stay as text, since marked words are
// not searched for headings again.
it.each([
  ['<b>a & b</b>', '&lt;b&gt;a &amp; b&lt;/b&gt;'],
  ['**bold *and* more**, _it_, ~~no~~', '<b>bold <i>and</i> more</b>, <i>it</i>, <s>no</s>'],
  ['## Title\ntext', '<b>Title</b>\ntext'],
  ['**# of users**', '<b># of users</b>'],
  ['# '.repeat(2000), `<b>${'# '.repeat(1999)}</b>`],
  ['`a **b** <c>`', '<code>a **b** &lt;c&gt;</code>'],
  ['```ts\nconst a = `*x*`;\n```\n*end*', '<pre><code class="language-ts">const a = `*x*`;</code></pre>\n<i>end</i>'],
  ['```sh and <delete> all\nls\n```', 'and &lt;delete&gt; all\n<pre><code class="language-sh">ls</code></pre>'],
  ['```\ncut <off', '<pre><code>cut &lt;off</code></pre>'],
  ['[a](https://x.test/a_(b)?c="d")', '<a href="https://x.test/a_(b)?c=&quot;d&quot;">a</a>'],
])('formats %j', (markdown, html) => {
  expect(formatForTelegram(markdown)).toBe(html);
});

it.each(['mcp__session__call_llm', '2 * 3 * 4', 'src/**/*.ts lib/**/*.js', 'https://x.test/?_a_', '[a](tg://user)'])(
  'leaves %j as it is',
  (text) => expect(formatForTelegram(text)).toBe(text),
);
