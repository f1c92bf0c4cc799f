import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { openAiAdapter } from './adapters/openai-chat.ts';
import { captureApiError } from './api-error.ts';
import { getProxyForUrl, redactProxyUrl } from './proxy.ts';
import { toCurl } from './traffic-log.ts';
import { rememberLastOutgoingRequest } from './request-summary.ts';
import { redactSecrets } from '../utils/redact-secrets.ts';
import { getLastApiError, setStoredError } from './stored-error.ts';
import { ToolMetadataStore } from './tool-metadata-store.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velto-interceptor-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

describe('tool metadata', () => {
  it('is written for other processes, and kept in memory', () => {
    const agent = new ToolMetadataStore(folder);
    agent.set('a', { intent: 'One' });
    agent.set('b', { intent: 'Two' });
    agent.delete('b');
    const host = new ToolMetadataStore();
    expect(host.get('a')).toBeUndefined();
    expect(host.get('a', folder)).toEqual({ intent: 'One' });
    expect(host.get('b', folder)).toBeUndefined();
    expect(host.get('constructor', folder)).toBeUndefined();
    rmSync(join(folder, 'tool-metadata.json'));
    expect(host.get('a', folder)).toEqual({ intent: 'One' });
    // Another session's call may bear the same id.
    expect(host.get('a', join(folder, 'other'))).toBeUndefined();
  });

  it('joins what another process wrote, and begins again after a damaged file', () => {
    const file = join(folder, 'tool-metadata.json');
    const store = new ToolMetadataStore(folder);
    writeFileSync(file, '{"other":{"intent":"Theirs"}}');
    store.set('a', { intent: 'One' });
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ other: { intent: 'Theirs' }, a: { intent: 'One' } });
    writeFileSync(file, '{"oth');
    store.set('b', { intent: 'Two' });
    expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ b: { intent: 'Two' } });
  });
});

describe('API errors', () => {
  const URL = 'https://models.test/chat/completions';
  const html = 'Received an unexpected HTML error page (HTTP 502) instead of a JSON API response.';

  const cases: [status: number, body: string, message: string | undefined][] = [
    [200, '{}', undefined],
    [429, '{"error":{"message":"Slow down"},"message":"Other"}', 'Slow down'],
    [429, '{"message":"Other"}', 'Other'],
    [429, '{"error":"x"}', 'Refused'],
    [502, 'Gone', 'Gone'],
    [500, '', 'Refused'],
    [502, ' <html>', `${html} This could be caused by a firewall, captive portal, or network issue.`],
  ];
  it.each(cases)('%i %j', async (status, body, message) => {
    const stored = await capture(new Response(body, { status, statusText: 'Refused' }));
    expect(stored?.message).toBe(message);
  });

  it('names the proxy without its login', async () => {
    vi.stubEnv('https_proxy', 'http://me:secret@proxy.test:80');
    const stored = await capture(new Response('<p>', { status: 502 }));
    expect(stored?.message).toContain('network proxy (http://proxy.test:80)');
  });

  it('explains a refusal without a word from the last request', async () => {
    const messages = [{ role: 'user' }, { role: 'assistant', tool_calls: [{ id: 'a' }] }, { role: 'tool' }];
    rememberLastOutgoingRequest(URL, { messages }, openAiAdapter);
    const stored = await capture(new Response(' ', { status: 400 }));
    expect(stored?.message).toContain('Last request: 1 tool call(s), 1 tool result(s), 3 history entries.');
  });

  it('are gone after five minutes', () => {
    setStoredError({ status: 500, statusText: '', message: '', timestamp: Date.now() - 300_000 }, folder);
    expect(getLastApiError(folder)).toBeUndefined();
    expect(existsSync(join(folder, 'api-error.json'))).toBe(false);
  });

  async function capture(response: Response) {
    await captureApiError(response, URL, folder);
    expect(response.bodyUsed).toBe(false);
    return getLastApiError(folder);
  }
});

describe('the dump of a request', () => {
  it('can be run, without its credentials', () => {
    const headers = { Authorization: 'Bearer a', 'X-Api-Key': 'b', 'api-key': 'c', Cookie: 'd', Accept: 'e' };
    expect(toCurl('https://a.test/v1/messages', { method: 'post', headers, body: "it's" })).toBe(
      String.raw`curl -X POST \
  -H 'Authorization: [REDACTED]' \
  -H 'X-Api-Key: [REDACTED]' \
  -H 'api-key: [REDACTED]' \
  -H 'Cookie: [REDACTED]' \
  -H 'Accept: e' \
  -d 'it'\''s' \
  'https://a.test/v1/messages'`,
    );
  });

  it.each([
    'https://platform.claude.com/v1/oauth/token',
    'https://github.com/login/oauth/access_token',
    'https://openrouter.ai/api/v1/auth/keys',
    'https://auth.openai.com/api/accounts/deviceauth/usercode',
    'https://oauth2.googleapis.com/token',
  ])('has no body for %s', (url) => {
    expect(toCurl(url, { method: 'POST', body: 'secret' })).not.toContain('secret');
  });

  it.each([
    ['{"access_token":"abc","max_tokens":5}', '{"access_token":"[REDACTED]","max_tokens":5}'],
    [String.raw`"{\"apiKey\": \"abc\"}"`, String.raw`"{\"apiKey\": \"[REDACTED]\"}"`],
    ['grant_type=x&refresh_token=abc&a=b', 'grant_type=x&refresh_token=[REDACTED]&a=b'],
    ['https://a.test/v1?key=abc&b=c', 'https://a.test/v1?key=[REDACTED]&b=c'],
    ['http://me:abc@a.test/', 'http://[REDACTED]@a.test/'],
  ])('%s', (text, expected) => {
    expect(redactSecrets(text)).toBe(expected);
  });
});

describe('proxy', () => {
  it.each<[url: string, env: Record<string, string>, proxy: string | undefined]>([
    ['https://a.test', { HTTPS_PROXY: 's', HTTP_PROXY: 'p' }, 's'],
    ['https://a.test', { HTTP_PROXY: 'p' }, 'p'],
    ['http://a.test', { HTTPS_PROXY: 's' }, undefined],
    ['http://a.test', { HTTP_PROXY: 'p', NO_PROXY: 'b.test, *' }, undefined],
    ['http://x.a.test', { HTTP_PROXY: 'p', NO_PROXY: '.A.test' }, undefined],
    ['http://xa.test', { HTTP_PROXY: 'p', NO_PROXY: 'a.test' }, 'p'],
    ['http://a.test', { HTTP_PROXY: 'p', NO_PROXY: 'a.test:81' }, 'p'],
    ['https://a.test', { HTTP_PROXY: 'p', NO_PROXY: 'a.test:443' }, undefined],
    ['http://[fe80::1]:8080', { HTTP_PROXY: 'p', NO_PROXY: '[fe80::1]:8080' }, undefined],
    ['http://x.a.test', { HTTP_PROXY: 'p', NO_PROXY: '*.a.test' }, undefined],
    ['http://localhost:11434', { HTTP_PROXY: 'p' }, undefined],
    ['http://[::1]:8080', { HTTP_PROXY: 'p' }, undefined],
    ['data:,x', { HTTP_PROXY: 'p' }, undefined],
  ])('%s with %j', (url, env, proxy) => {
    for (const name of ['HTTPS_PROXY', 'HTTP_PROXY', 'NO_PROXY']) {
      vi.stubEnv(name, env[name]);
      vi.stubEnv(name.toLowerCase(), '');
    }
    expect(getProxyForUrl(url)).toBe(proxy);
  });

  it('is shown without its login', () => {
    expect(redactProxyUrl('http://me:se@cret@proxy.test:80')).toBe('http://proxy.test:80');
  });
});
