import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { anthropicDriver } from './anthropic.ts';
import type { TestConnectionArgs } from './types.ts';

beforeEach(() => vi.stubEnv('HTTPS_PROXY', undefined).stubEnv('https_proxy', undefined));
afterEach(() => void vi.unstubAllEnvs().restoreAllMocks());

it.each([
  ['no network', {}, 'EAI_AGAIN', expect.objectContaining({ success: false })],
  ['a certificate that only Claude’s program may know', {}, 'SELF_SIGNED_CERT_IN_CHAIN', null],
  ['an own server', { baseUrl: 'http://localhost:1' }, 'EAI_AGAIN', null],
])('tells at once of no network, and leaves the rest to the agent: %s', async (_, setup, code, answer) => {
  vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('fetch failed', { cause: { code } }));
  expect(await anthropicDriver.testConnection!(setup as TestConnectionArgs)).toEqual(answer);
});

it('leaves it to the agent to find the way through a proxy that only the environment names', async () => {
  vi.stubEnv('HTTPS_PROXY', 'http://proxy:1');
  vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('fetch failed', { cause: { code: 'ENOTFOUND' } }));
  expect(await anthropicDriver.testConnection!({} as TestConnectionArgs)).toBeNull();
});
