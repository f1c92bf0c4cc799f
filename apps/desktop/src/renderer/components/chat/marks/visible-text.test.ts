/*
 * Checks VisibleText against a small page by asking for the range of each possible passage and
 * comparing the text it covers.
 */
import { afterEach, expect, test } from 'vitest';
import { VisibleText } from './visible-text.ts';

afterEach(() => document.body.replaceChildren());

test('each passage of the text has its place in the page', () => {
  document.body.innerHTML =
    '<p>One <b>bo</b><i></i>ld</p><style>p {}</style><ul><li>two</li><li></li><li>th<code>re</code>e</li></ul>';
  const visible = new VisibleText(document.body);
  expect(visible.text).toBe('One bold\ntwo\nthree');
  // The text has 18 characters, which makes 171 passages. The one from 4 to 12 covers 'bold', the
  // unread style and 'two', so 'p {}' is taken out before comparing.
  for (let start = 0; start < visible.text.length; start++) {
    for (let end = start + 1; end <= visible.text.length; end++) {
      // A line break stands for the border between two elements.
      const shown = visible.text.slice(start, end).replaceAll('\n', '');
      if (shown) expect(visible.rangeOf({ start, end })?.toString().replace('p {}', '')).toBe(shown);
    }
  }
});
