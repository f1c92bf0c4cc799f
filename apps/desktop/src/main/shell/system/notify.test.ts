/*
 * Checks that markup and backslashes are escaped, including text that looks escaped already.
 */
import { expect, it } from 'vitest';
import { toLiteralBody } from './notify.ts';

it('leaves no markup in the text of a notification', () => {
  expect(toLiteralBody(String.raw`<img src="a"> &lt; \074b`)).toBe(String.raw`&lt;img src="a"&gt; &amp;lt; \\074b`);
});
