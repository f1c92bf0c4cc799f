import { expect, it } from 'vitest';
import { parseError, parseSDKErrorText } from './errors.ts';

const html = (text: string) => `<html><body>${text}</body></html>`;

it.each([
  ['401 privacy settings', 'data_policy_error'],
  [html('401 Unauthorized'), 'proxy_error'],
  [html('502 strange'), 'service_error'],
  ['402 Payment Required', 'billing_error'],
  ['401 token expired', 'expired_oauth_token'],
  ['401 bad x-api-key', 'invalid_api_key'],
  ['429', 'rate_limited'],
  ['fetch failed', 'network_error'],
  ['exited with code 1: no credential', 'invalid_api_key'],
  ['exited with code 1', 'service_error'],
  ['400 bad', 'invalid_request'],
  ['400 prompt is too long: 214012 tokens > 150000 maximum (req_01T402a)', 'invalid_request'],
  ['whatever', 'unknown_error'],
])('%s is %s', (message, code) => {
  expect(parseError(new Error(message)).code).toBe(code);
});

it('looks into causes and the output of programs', () => {
  expect(parseError(new Error('Failed', { cause: new Error('ECONNREFUSED') })).code).toBe('network_error');
  expect(parseError(Object.assign(new Error('Failed'), { stderr: 'rate limit' })).code).toBe('rate_limited');
});

it.each([
  ['402 {"error":{"message":"Add credits"}}', 'Add credits'],
  ['402 "Your balance is empty now"', 'Your balance is empty now'],
  ['402: the account has run out of money', 'the account has run out of money'],
  ['402 broke', 'Your account has a billing issue. Check your provider account status.'],
])('tells what the provider says in %s', (text, message) => {
  expect(parseError(new Error(text)).message).toBe(message);
});

it('names what stood between us and the provider', () => {
  expect(parseError(new Error(html('cf-ray cloudflare 403'))).message).toContain('(HTTP 403, Cloudflare)');
});

it.each([
  ['API Error: 429 slow down', 'rate_limited'],
  ['Invalid API key · Fix it', 'invalid_api_key'],
  ['API Error: 429\nand more', undefined],
  ['An answer of the model', undefined],
])('reads the SDK line %j', (text, code) => {
  expect(parseSDKErrorText(text)?.code).toBe(code);
});
