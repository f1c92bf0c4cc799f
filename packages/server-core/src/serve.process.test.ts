import { readdirSync } from 'node:fs';
import { startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, it, onTestFinished, vi } from 'vitest';

it.skipIf(process.platform === 'win32')('finishes its shutdown when the signal comes twice', async () => {
  const home = makeTestHome();
  const server = await startTestServer(home);
  // A client makes the shutdown last.
  const client = await server.connect();
  onTestFinished(async () => {
    client.destroy();
    await server.kill();
    home.dispose();
  });
  const locks = () => readdirSync(home.configDir).filter((name) => name.endsWith('.lock'));
  expect(locks()).toHaveLength(1);

  process.kill(server.pid, 'SIGTERM');
  await vi.waitFor(() => expect(server.output()).toContain('Shutting down'), { timeout: 20_000 });
  await server.stop();
  expect(locks()).toEqual([]);
});
