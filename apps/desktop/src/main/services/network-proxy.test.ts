import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { getNetworkProxySettings } from '@velto/shared/config/proxy';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { updateConfiguredProxySettings } from './network-proxy.ts';

const servers: Server[] = [];
const setProxy = vi.fn();
const shell = { setProxy };

async function serve(answer: string): Promise<string> {
  const server = createServer((request, response) => response.end(`${answer} ${request.url}`));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  servers.push(server);
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}
const read = async (url: string) => (await fetch(url)).text();

beforeEach(() => {
  freshConfigFolder();
  ensureStoredConfig();
});
afterEach(async () => {
  await updateConfiguredProxySettings(shell, { enabled: false });
  for (const server of servers.splice(0)) server.close();
});

it('sends the requests of the process where the settings say, at once', async () => {
  const [direct, proxy] = [await serve('direct'), await serve('proxy')];
  const noProxy = ' .example, ,127.0.0.1';
  await updateConfiguredProxySettings(shell, { enabled: true, httpProxy: proxy, noProxy });
  expect(await read('http://somewhere.invalid/a')).toBe('proxy http://somewhere.invalid/a');
  expect(await read(`${direct}/b`)).toBe('direct /b');
  expect(setProxy).toHaveBeenLastCalledWith({ httpProxy: proxy, noProxy: ['.example', '127.0.0.1'] });

  await updateConfiguredProxySettings(shell, { enabled: false, httpProxy: proxy });
  await expect(read('http://somewhere.invalid/a')).rejects.toThrow('fetch failed');
  expect(setProxy).toHaveBeenLastCalledWith(null);
  expect(getNetworkProxySettings()).toEqual({ enabled: false, httpProxy: proxy });
});
