/*
 * Registers the desktop's handlers on a stub server that just notes channel names, then checks the
 * channels in `RPC_CHANNELS` against them. A channel passes if it has a handler or if the channel
 * map lists it as a listener.
 */
import type { HandlerDeps, ServerHandlerContext } from '@velto/server-core/handlers/deps';
import { registerCoreRpcHandlers } from '@velto/server-core/handlers/index';
import type { RpcServer } from '@velto/server-core/transport/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { expect, it } from 'vitest';
import { registerGuiRpcHandlers, type DesktopServices } from '../main/handlers/index.ts';
import { registerServerConfigHandlers } from '../main/handlers/server-config.ts';
import { CHANNEL_MAP } from './channel-map/index.ts';

it('has a handler on the desktop for every channel that is not a push', () => {
  const served = new Set<string>();
  // `handle` records the name and drops the handler, so no handler ever runs and the services are
  // never really used.
  const server = { handle: (channel: string) => void served.add(channel), push() {} } as unknown as RpcServer;
  // Registering only passes the services on, so anything will do for them.
  const anything: unknown = new Proxy(() => anything, { get: () => anything });
  registerCoreRpcHandlers(server, anything as HandlerDeps, anything as ServerHandlerContext);
  registerGuiRpcHandlers(server, anything as HandlerDeps, anything as DesktopServices);
  registerServerConfigHandlers(server, anything as Parameters<typeof registerServerConfigHandlers>[1]);

  const listeners = Object.values(CHANNEL_MAP).filter(({ type }) => type === 'listener');
  // The client subscribes to these instead of calling them, so there is no handler to look for.
  const pushes = new Set(listeners.map(({ channel }) => channel));
  const channels: string[] = Object.values(RPC_CHANNELS).flatMap((group) => Object.values(group));
  // Comparing the list itself, rather than its length, makes a failure print the channels that
  // lack a handler.
  expect(channels.filter((channel) => !served.has(channel) && !pushes.has(channel))).toEqual([]);
});
