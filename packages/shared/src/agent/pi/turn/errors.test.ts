import { expect, it } from 'vitest';
import { toErrorEvent } from './errors.ts';

it.each([
  [
    'You exceeded your current quota, please check your plan and billing details.',
    /^You exceeded .*billing details\.$/,
  ],
  ['Rate limit reached for requests per minute.', /^Too many requests\. Please wait a moment/],
])('tells an empty account from too many requests: %s', (message, shown) => {
  const event = toErrorEvent(`429: ${JSON.stringify({ message, code: 429 })}`);
  expect(event).toMatchObject({ error: { code: 'rate_limited', message: expect.stringMatching(shown) } });
});

it.each([
  "Invalid 'tools': array too long. Expected an array with maximum length 128",
  'No more than 128 tools, please',
])('says what to do about too many tools: %s', (message) => {
  const shown = { type: 'error', message: expect.stringMatching(/Switch off those that/) };
  expect(toErrorEvent(`400: ${JSON.stringify({ message })}`)).toEqual(shown);
});
