import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { createNodeClient } from '@velto/server-core/transport/node-client';
import type { NetworkProxySettings } from '@velto/shared/config/types';
import { expect, test } from 'vitest';
import { setUpDesktop } from './support/index.ts';

const desktop = setUpDesktop();

const SECRET = 'keep-9f86d081884c7d65';
const HEADER = { Authorization: `Bearer ${SECRET}` };
/** These end what the other channels are asked about, and come last. */
const LAST = /:(?:delete|remove|destroy|import)/i;

const windowReady = () => desktop.page.getByRole('navigation').waitFor();

test("whoever has the shared server's token gets none of its owner's secrets, and ends and opens nothing", async () => {
  await windowReady();
  const workspace = await desktop.page.evaluate(
    async ([secret, headers]) => {
      const { id, rootPath } = (await desktopAPI.getWorkspaces())[0]!;
      const proxy = { enabled: false, httpProxy: `http://ada:${secret}@127.0.0.1:9` };
      await desktopAPI.setNetworkProxy(proxy as NetworkProxySettings);
      const remoteServer = { url: 'ws://127.0.0.1:9', token: secret, remoteWorkspaceId: 'far' };
      await desktopAPI.createWorkspace(`${rootPath}-far`, 'Far', remoteServer);
      const mcp = { transport: 'http' as const, url: `https://mcp.example/${secret}?key=${secret}`, headers };
      await desktopAPI.createSource(id, { name: 'Shop', provider: 'shop', type: 'mcp', enabled: false, mcp });
      const webhook = {
        type: 'webhook',
        url: 'https://hooks.example',
        auth: { type: 'bearer', token: secret },
      } as const;
      await desktopAPI.createAutomation(id, 'LabelAdd', { actions: [webhook] });
      await desktopAPI.setupLlmConnection({ slug: 'anthropic-api', credential: secret });
      await desktopAPI.setServerConfig({ enabled: true, port: 0 });
      return { id, rootPath };
    },
    [SECRET, HEADER] as const,
  );
  await desktop.restart();
  await windowReady();
  const { port, token } = await desktop.page.evaluate(() => desktopAPI.getServerStatus());
  const client = createNodeClient(`ws://127.0.0.1:${port}`, { token, workspaceId: workspace.id, webContentsId: 1 });
  client.connect();

  const { id, rootPath } = workspace;
  const firstArguments = [id, 'anthropic-api', `${desktop.home.configDir}/config.json`, rootPath, undefined];
  const channels = Object.values(RPC_CHANNELS).flatMap((group): string[] => Object.values(group));
  const ask = async (channel: string, first: unknown) => {
    const tooLate = new Promise((resolve) => setTimeout(resolve, 5000));
    const answer = client.invoke(channel, first, 'shop', {}).catch((error: Error) => error.message);
    return [channel, JSON.stringify(await Promise.race([answer, tooLate])) ?? ''] as const;
  };
  const windows = desktop.app.windows().length;
  const telling = new Set<string>();
  for (const isLast of [false, true]) {
    const asked = channels.filter((channel) => LAST.test(channel) === isLast);
    for (const first of firstArguments) {
      for (const [channel, answer] of await Promise.all(asked.map((channel) => ask(channel, first)))) {
        if (answer.includes(SECRET) || answer.includes(token!)) telling.add(channel);
      }
    }
  }
  client.destroy();
  expect([...telling]).toEqual([]);
  expect(desktop.app.windows()).toHaveLength(windows);
  const kept = await desktop.page.evaluate(async () => [
    (await desktopAPI.getWorkspaces()).find(({ name }) => name === 'Far')?.remoteServer?.token,
    (await desktopAPI.getNetworkProxy())?.httpProxy,
    (await desktopAPI.getServerConfig()).enabled,
  ]);
  expect(kept).toEqual([SECRET, `http://ada:${SECRET}@127.0.0.1:9`, true]);
});
