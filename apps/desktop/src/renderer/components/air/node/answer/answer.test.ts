import { expect, it } from 'vitest';
import { proseOf } from './answer-prose.ts';
import { splitMentions } from './prompt-mentions.ts';

it.each([
  ['Here:\r\n```html\r\n<p>\r\nHi\r\n```\r\nEnjoy.', 'Here:\nEnjoy.'],
  ['```sh\nls\n```\n```py\nprint(1)\n```', '```sh\nls\n```'],
  ['```py\na\n```\n```py\nb\n```', '```py\na\n```\n```py\nb\n```'],
])('takes out of %j only what the block shows by itself', (answer, prose) => {
  expect(proseOf(answer)).toBe(prose);
});

it('finds each mention once and loses no text', () => {
  const prompt = 'Ask [colleague:ada], use [skill:acme:weekly] on [file:[source:x] me@home';
  const parts = splitMentions(prompt);
  expect(parts.map((part) => (typeof part === 'string' ? part : part.text)).join('')).toBe(prompt);
  expect(parts.flatMap((part) => (typeof part === 'string' ? [] : part.id))).toEqual(['ada', 'weekly', '[source:x']);
});
