/*
 * Checks how raw messages from providers and the network become sentences for a user. Each message
 * of the first table goes through both parsers, the one for a connection being set up and the one
 * for a stored connection, since their rows differ. The other tests cover the length limits and
 * the search for the provider's own words.
 */
import { expect, test } from 'vitest';
import { extractProviderDetail, parseTestConnectionError, parseValidationError } from './error-texts.ts';

// The second column is for setting up, the third for a stored connection. Where a parser has no
// matching row, the message itself comes back: '503' and '402' do so in setup only. The quota
// message has 429 in it, but 'quota' rules out the setup row for rate limits, so the sentence from
// its JSON is shown. In 'req_a404' the digits are part of a word and don't count as a status.
test.each([
  ['connect ECONNREFUSED 127.0.0.1:8080', /^Cannot connect to API server/, /^Cannot connect to API server/],
  ['TypeError: fetch failed', /^Cannot connect/, /^Cannot connect/],
  ["Can't reach the API server — check your internet or DNS (EAI_AGAIN)", /^Cannot connect/, /^Cannot connect/],
  ['fetch failed: self-signed certificate', /certificate cannot be verified/, /certificate cannot be verified/],
  ['Unexpected token < in JSON at position 0', /did not answer like a model API/, /did not answer like a model API/],
  [
    'Connection test timed out after 45000ms',
    /^The server did not answer in time/,
    /^The server did not answer in time/,
  ],
  ['No API key found for: x', /^Provider mismatch/, /^No API key found/],
  ['Request failed with status 401', /^Invalid API key$/, /^Authentication failed/],
  ['404: model not found', /^Model not found — /, /^Model not found\. Check the connection/],
  ['404 Not Found', /^API endpoint not found/, /^Endpoint not found/],
  ['429 Too Many Requests', /^Rate limit exceeded/, /^Rate limited/],
  ['429: {"message":"You exceeded your current quota"}', /^You exceeded your current quota$/, /quota exceeded/],
  ['403 Forbidden', /does not have permission/, /^Access denied/],
  ['402: insufficient credit', /^402/, /^Billing issue/],
  ['503', /^503$/, /temporarily unavailable/],
  ['Error: 418 {"error":{"message":"I am a \\"teapot\\""}}\n', /^I am a "teapot"$/, /^I am a "teapot"$/],
  ['Odd answer of 127.0.0.1:4010 (req_a404)', /^Odd answer/, /^Odd answer/],
  ['Something went wrong', /^Something went wrong$/, /^Something went wrong$/],
])('%j', (message, setupText, storedText) => {
  expect(parseTestConnectionError(message).words).toMatch(setupText);
  expect(parseValidationError(message).words).toMatch(storedText);
});

// No row matches and there is no JSON to take a sentence from, so the limit of each parser applies
// to the message as it is.
test('cuts what it does not know', () => {
  expect(parseTestConnectionError('x'.repeat(500)).words).toHaveLength(300);
  expect(parseValidationError('x'.repeat(500)).words).toHaveLength(200);
});

// Escaped quotes are resolved before the search, which tries "message" before "error". With
// neither key, leading brackets and quotes are stripped: '{"a":1}' leaves five characters, which
// are answered, while '{}' leaves nothing.
test.each([
  ['404 {"error":{"message":"The model `x` does not exist"}}', 'The model `x` does not exist'],
  ['404 {\\"error\\": \\"no such model\\"}', 'no such model'],
  ['{"a":1}', 'a":1}'],
  ['{}', ''],
])("finds the provider's own words in %s", (message, detail) => expect(extractProviderDetail(message)).toBe(detail));
