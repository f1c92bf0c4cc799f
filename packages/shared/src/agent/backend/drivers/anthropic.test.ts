/*
 * Checks what the connection test says when its request fails. A failure is reported only for a
 * missing network with neither an own address nor a proxy; the other cases must give null.
 */
import { expect, it, vi } from 'vitest';
import { anthropicDriver } from './anthropic.ts';
import type { TestConnectionArgs } from './types.ts';

it.each([
  ['no network', {}, 'EAI_AGAIN', '', expect.objectContaining({ success: false })],
  ['a certificate that only Claude’s program may know', {}, 'SELF_SIGNED_CERT_IN_CHAIN', '', null],
  ['an own server', { baseUrl: 'http://localhost:1' }, 'EAI_AGAIN', '', null],
  ['a proxy that only Claude’s program uses', {}, 'ENOTFOUND', 'http://proxy.test:3128', null],
])('tells at once of no network, and leaves the rest to the agent: %s', async (_, setup, code, proxy, answer) => {
  // Every spelling is set, so a proxy of the machine that runs the tests can't change the outcome.
  for (const name of ['HTTPS_PROXY', 'HTTP_PROXY', 'https_proxy', 'http_proxy']) vi.stubEnv(name, proxy);
  vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('fetch failed', { cause: { code } }));
  expect(await anthropicDriver.testConnection!(setup as TestConnectionArgs)).toEqual(answer);
});
