/*
 * Checks the mapping from the SDK's error kinds to typed errors through its one public entry,
 * mapClaudeSdkAssistantError. The contexts are built by two helpers, one for an answer with an
 * HTTP status and one for an error that was only reported as text. Most cases look at the title
 * alone; the later tests look at message, code and details.
 */
import { expect, it } from 'vitest';
import { mapClaudeSdkAssistantError, type SdkErrorContext } from './error-mapper.ts';

const captured = (status: number, message: string, statusText = '') => ({
  capturedApiError: { status, statusText, message, timestamp: 0 },
});
const logged = (message: string, errorType = '') => ({ actualError: { errorType, message } });

// Several rows pin down which clue wins. A 502 with "fetch failed" is the provider's fault
// although the text hints at the network, and "API Error: 400" turns "unknown" into an invalid
// request. A kind that the table doesn't know, such as "something_new", ends as unknown.
it.each<[string, SdkErrorContext, string]>([
  ['server_error', captured(502, 'fetch failed'), 'AI Provider Issue'],
  ['server_error', logged('connect timeout'), 'Connection Error'],
  ['unknown', {}, 'Unknown Error'],
  ['unknown', logged('empty or malformed response (HTTP 200)'), 'Connection Error'],
  ['unknown', logged('busy', 'overloaded_error'), 'AI Provider Issue'],
  ['unknown', logged('API Error: 400 tools.0: bad'), 'Invalid Request'],
  ['unknown', logged('API Error: 402 no credit'), 'Billing Error'],
  ['unknown', logged('API Error: 407 The proxy refuses the password'), 'Network Proxy Error'],
  ['something_new', {}, 'Unknown Error'],
  ['model_not_found', logged('model: nope'), 'Invalid Model'],
  ['invalid_request', captured(400, 'the context-1m beta is not available'), '1M Context Not Available'],
  ['invalid_request', captured(400, 'your tier allows 200k only'), '1M Context Not Available'],
  ['invalid_request', logged('prompt is too long: 2 > 1'), 'Context Window Exceeded'],
  ['max_output_tokens', {}, 'Output Too Large'],
  ['account_on_hold', logged('Visit the console'), 'Authentication Failed'],
])('%s with %j is "%s"', (kind, context, title) => {
  expect(mapClaudeSdkAssistantError(kind, context).title).toBe(title);
});

// Both texts follow the " · " of a rejected request. Only the first says that a limit is used up,
// so it is quoted; the second gives way to the general message.
it.each([
  ['Usage limit reached for 5 hours. It resets at 09:00.', /^Usage limit reached/],
  ['Slow down', /^Too many requests/],
])('says when a limit is not about too many requests: %s', (said, message) => {
  const context = logged(`API Error: Request rejected (429) · ${said}`);
  expect(mapClaudeSdkAssistantError('rate_limit', context).message).toMatch(message);
});

// The last column is isUnexplained: true for the 403, whose text may name a reason, and false for
// a bare 401 or for words that don't start with "API Error".
it.each([
  ['Invalid API key · Fix external API key', 'api_key', 'invalid_api_key', false],
  ['API Error: 403 Not in your country', 'api_key', 'invalid_api_key', true],
  ['API Error: 401', 'oauth', 'expired_oauth_token', false],
])('a refused sign-in speaks of a key only to who has one, and shows a reason: %s', (said, authType, code, shows) => {
  const error = mapClaudeSdkAssistantError('authentication_failed', { ...logged(said), authType });
  expect(error).toMatchObject({ code, isUnexplained: shows });
});

it('blames the internet connection for no server that does not run', () => {
  const { message } = mapClaudeSdkAssistantError('server_error', logged('Connection refused (ECONNREFUSED)'));
  expect(message).toMatch(/ensure the server is running/);
});

it('points at the attachments of a refused message, and at the log when nothing is known', () => {
  // Nothing is known of the API's answer here, so the flag alone brings up the advice on
  // attachments.
  const { details } = mapClaudeSdkAssistantError('invalid_request', { userTurnHadAttachments: true });
  expect(details).toEqual([
    'Try removing any attachments and resending',
    'Check if images are in a supported format (PNG, JPEG, GIF, WebP)',
    expect.stringContaining('No detailed error info available'),
  ]);
});

it('lists what the API said, each thing once', () => {
  // The message equals the status text, so no "API message" line appears. The slice leaves out the
  // general advice that follows.
  const context = { ...captured(503, 'Unavailable', 'Unavailable'), ...logged('busy', 'api_error') };
  expect(mapClaudeSdkAssistantError('server_error', context).details?.slice(0, 3)).toEqual([
    'Status: 503 Unavailable',
    'Error: busy',
    'Type: api_error',
  ]);
});
