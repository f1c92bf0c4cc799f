import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { VeltoMcpClient } from '@velto/shared/mcp/client';
import { expect, it, onTestFinished } from 'vitest';

it('serves an API source with the credential that its cache holds at each call', async () => {
  const api = createServer(({ url, headers }, response) => {
    if (url === '/lost') response.writeHead(404, { 'content-type': 'application/pdf' }).end('%PDF');
    else response.end(url === '/long' ? 'x'.repeat(61_441) : headers.authorization);
  });
  await new Promise<void>((resolve) => api.listen(0, '127.0.0.1', resolve));
  const home = mkdtempSync(join(tmpdir(), 'bridge-'));
  const baseUrl = `http://127.0.0.1:${(api.address() as AddressInfo).port}`;
  const sources = [{ slug: 'shop', name: 'Shop', baseUrl, authType: 'basic', workspaceId: 'work' }];
  writeFileSync(join(home, 'bridge.json'), JSON.stringify({ sources }));
  const args = [join(import.meta.dirname, 'index.ts'), '--config', join(home, 'bridge.json'), '--session', home];
  const client = new VeltoMcpClient({
    transport: 'stdio',
    command: process.execPath,
    args,
    env: { VELTO_CONFIG_DIR: home },
  });
  onTestFinished(async () => {
    await client.close();
    api.close().closeAllConnections();
    rmSync(home, { recursive: true });
  });
  const folder = join(home, 'workspaces', 'work', 'sources', 'shop');
  mkdirSync(folder, { recursive: true });
  const cache = (entry: object) => writeFileSync(join(folder, '.credential-cache.json'), JSON.stringify(entry));
  const get = async (path: string) => JSON.stringify(await client.callTool('api_shop', { path, method: 'GET' }));

  cache({ value: 'a:b', expiresAt: 1 });
  expect(await get('/')).toContain('Authentication required for Shop.');
  cache({ value: JSON.stringify({ username: 'a', password: 'b' }) });
  expect(await get('/')).toContain('Basic YTpi');
  expect(await get('/long')).toContain('Response too large (60KB). Full response saved to:');
  expect(await get('/lost')).toMatch(/file_download.*"isError":true/);
});
