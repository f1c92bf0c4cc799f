import { OAuthFlowStore } from '@velto/shared/auth/oauth-flow-store';
import type { PlatformServices } from '../platform/types.ts';
import { createHeadlessPlatform } from '../platform/headless.ts';
import { setImageProcessor } from '../services/image.ts';
import { startEngine, type Script, type TestEngine } from '../sessions/engine-fixture.ts';
import { WsRpcClient, type WsRpcClientOptions } from '../transport/ws-rpc-client.ts';
import { WsRpcServer } from '../transport/ws-rpc-server.ts';
import type { HandlerDeps } from './deps.ts';
import { registerCoreRpcHandlers } from './index.ts';
import { cleanupSessionFileWatchForClient } from './sessions/file-watch.ts';

export interface TestHandlers {
  engine: TestEngine;
  platform: PlatformServices;
  /** Of a window of this machine in the first workspace. */
  call<T = unknown>(channel: string, ...args: unknown[]): Promise<T>;
  /** One more client in the same workspace: a window of this machine if it has a `webContentsId`. */
  connect(options?: WsRpcClientOptions): WsRpcClient;
  close(): Promise<void>;
}

/** Every core handler behind a real connection, over sessions whose agents follow a script. */
export async function startHandlers(
  script: Script = () => [],
  { windowManager, messagingRegistry }: Pick<HandlerDeps, 'windowManager' | 'messagingRegistry'> = {},
): Promise<TestHandlers> {
  const logger = { info() {}, warn() {}, error() {}, debug() {} };
  const platform = { ...createHeadlessPlatform({ appVersion: '1.0.0' }), logger };
  setImageProcessor(platform.imageProcessor);
  const engine = await startEngine(script);
  const server = new WsRpcServer({
    requireAuth: false,
    localListener: true,
    onClientDisconnected: cleanupSessionFileWatchForClient,
  });
  const oauthFlowStore = new OAuthFlowStore();
  const deps: HandlerDeps = {
    sessionManager: engine.manager,
    platform,
    oauthFlowStore,
    windowManager,
    messagingRegistry,
  };
  const getConnectedClientCount = () => server.getConnectedClientCount();
  registerCoreRpcHandlers(server, deps, { getConnectedClientCount, serverId: 'test', startedAt: Date.now() });
  await server.listen();
  engine.manager.setEventSink(server.push.bind(server));
  const { workspaceId } = engine;
  const clients: WsRpcClient[] = [];
  const connect = (options: WsRpcClientOptions = {}) => {
    const client = new WsRpcClient(`ws://127.0.0.1:${server.port}`, { autoReconnect: false, workspaceId, ...options });
    clients.push(client);
    return client;
  };
  const client = connect({ webContentsId: 1 });
  return {
    engine,
    platform,
    call: <T>(channel: string, ...args: unknown[]) => client.invoke(channel, ...args) as Promise<T>,
    connect,
    async close() {
      for (const open of clients) open.destroy();
      deps.oauthFlowStore.dispose();
      await server.close();
      await engine.close();
    },
  };
}
