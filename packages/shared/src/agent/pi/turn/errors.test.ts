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
  expect(toErrorEvent(`400: ${JSON.stringify({ message })}`)).toMatchObject(shown);
});

it.each([
  [400, 'request (9000 tokens) exceeds the available context size (4096 tokens), try increasing it'],
  [
    400,
    'The number of tokens to keep is greater than the context length. Try to load the model with a larger context length',
  ],
  [500, 'model requires more system memory (8.4 GiB) than is available (3.1 GiB)'],
])('leaves what a local server says as it is: %s: %s', (status, message) => {
  const shown = { type: 'error', message: `${status}: ${message}` };
  expect(toErrorEvent(`${status}: ${JSON.stringify({ message })}`)).toMatchObject(shown);
});

const page = (title: string, text = '') => `<html><head><title>${title}</title></head><body>${text}</body></html>`;

it.each([
  ['terminated: other side closed (UND_ERR_SOCKET)', /^Could not connect to the server/],
  ['Request timed out.', /^Could not connect to the server/],
  ['Stream ended without finish_reason', /^Could not connect to the server/],
  ['Connection error.: connect ECONNREFUSED 127.0.0.1:11434', /ensure the server is running/],
  ['Connection error.: self-signed certificate', /certificate cannot be verified/],
  ['Provider returned error', /^The AI service is temporarily unavailable/],
  [`502 ${page('502 Bad Gateway')}`, /^The AI service is temporarily unavailable/],
  [`403 ${page('Attention Required! | Cloudflare', 'This site uses a security service.')}`, /HTML error page/],
  ['Provider finish_reason: content_filter', /safeguards declined/],
  ['400: {"message":"This model\'s maximum context length is 8192 tokens."}', /has grown larger/],
  ['404: {"message":"The model `large` does not exist","code":"model_not_found"}', /model was not found/],
  ['404: {"message":"model \\"large3.2\\" not found, try pulling it first"}', /model was not found/],
  ['401: {"message":"Your account was flagged for potential abuse."}', /key was rejected/],
  [
    '400: {"message":"Your credit balance is too low. Visit our page."}',
    /^Your credit balance is too low\. Visit our page\.$/,
  ],
])('tells in the words of any other provider: %s', (text, message) => {
  expect(toErrorEvent(text)).toMatchObject({ error: { message: expect.stringMatching(message), originalError: text } });
});

it('tells a password that the proxy refuses from the key of the provider', () => {
  const said = 'Connection error.: Proxy Authentication Required (407)';
  expect(toErrorEvent(said)).toMatchObject({
    error: { code: 'proxy_error', message: expect.stringMatching(/proxy/i) },
  });
});

it.each([
  ['oauth', 'expired_oauth_token'],
  ['api_key', 'invalid_api_key'],
])('speaks of a key only to who has one: %s', (authType, code) => {
  expect(toErrorEvent('401: {"message":"Unauthorized"}', authType)).toMatchObject({ error: { code } });
});
