/** Registers all handlers to see that every request has one. All else that a channel can lack doesn't compile. */
import type { HandlerDeps, ServerHandlerContext } from '@velto/server-core/handlers/deps';
import type { RpcServer } from '@velto/server-core/transport/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { makeTestHome } from '@velto/test-kit/test-home';
import type { DesktopServices } from '../src/main/handlers/index.ts';
import type { RunningServer } from '../src/main/host/server-settings.ts';
import { CHANNEL_MAP } from '../src/transport/channel-map/index.ts';

async function readServedChannels(): Promise<Set<string>> {
  const { registerCoreRpcHandlers } = await import('@velto/server-core/handlers/index');
  const { registerGuiRpcHandlers } = await import('../src/main/handlers/index.ts');
  const { registerServerConfigHandlers } = await import('../src/main/handlers/server-config.ts');
  const served = new Set<string>();
  const server = { handle: (channel: string) => void served.add(channel), push() {} } as unknown as RpcServer;
  // Registering only passes the services on, so anything will do for them.
  const anything: unknown = new Proxy(() => anything, { get: () => anything });
  registerCoreRpcHandlers(server, anything as HandlerDeps, anything as ServerHandlerContext);
  registerGuiRpcHandlers(server, anything as HandlerDeps, anything as DesktopServices);
  registerServerConfigHandlers(server, anything as () => RunningServer);
  return served;
}

// The server's modules take their folders from the environment as they load.
const home = makeTestHome();
home.enter();
const served = await readServedChannels();
home.dispose();

const listeners = Object.values(CHANNEL_MAP).filter(({ type }) => type === 'listener');
const pushes = new Set<string>(listeners.map(({ channel }) => channel));
const channels: string[] = Object.values(RPC_CHANNELS).flatMap((group) => Object.values(group));
for (const channel of channels.filter((name) => !served.has(name) && !pushes.has(name))) {
  console.error(`"${channel}" has no handler`);
  process.exitCode = 1;
}
