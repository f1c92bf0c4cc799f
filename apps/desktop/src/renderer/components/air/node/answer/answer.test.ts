/*
 * Pins down how an answer is split around its own part, and how a prompt is cut into text and
 * mentions.
 */
import { expect, it } from 'vitest';
import { proseAround } from './answer-prose.ts';
import { splitMentions } from './prompt-mentions.ts';

it.each([
  ['Here:\r\n```html\r\n<p>\r\nHi\r\n```\r\nEnjoy.', 'Here:', 'Enjoy.'],
  ['```sh\nls\n```\n```py\nprint(1)\n```', '```sh\nls\n```', ''],
  ['```py\na\n```\n```py\nb\n```', '```py\na\n```\n```py\nb\n```', ''],
  ['See [it][1].\n```py\na\n```\n[1]: https://a.example', 'See [it][1].\n\n[1]: https://a.example', ''],
])('finds in %j what stands around the part that the block shows by itself', (answer, before, after) => {
  expect(proseAround(answer)).toEqual({ before, after });
});

it('finds each mention once and loses no text', () => {
  // The file mention starts before the [source:x] inside it, so the inner one is dropped and the
  // id reads "[source:x". Joining the parts must give back the whole prompt.
  const prompt = 'Ask [colleague:ada], use [skill:acme:weekly] on [file:[source:x] me@home';
  const parts = splitMentions(prompt);
  expect(parts.map((part) => (typeof part === 'string' ? part : part.text)).join('')).toBe(prompt);
  expect(parts.flatMap((part) => (typeof part === 'string' ? [] : part.id))).toEqual(['ada', 'weekly', '[source:x']);
});
