import { registerCoreRpcHandlers } from '@velto/server-core/handlers/index';
import type { HandlerDeps, ServerHandlerContext } from '@velto/server-core/handlers/deps';
import type { RpcServer } from '@velto/server-core/transport/types';
import { expect, it } from 'vitest';
import { registerGuiRpcHandlers, type DesktopServices } from '../main/handlers/index.ts';
import { CHANNEL_MAP } from './channel-map/index.ts';

/** Operations whose features are not there yet. A line that is no longer true fails the test below. */
const NOT_SERVED_YET: ReadonlySet<string> = new Set([]);

it('has a handler on the desktop for every operation that a page can ask for', () => {
  const served = new Set<string>();
  const server = { handle: (channel: string) => void served.add(channel) } as unknown as RpcServer;
  // Registering only hands the services on; whatever a group touches already now would show here.
  const anything: unknown = new Proxy(() => anything, { get: () => anything });
  registerCoreRpcHandlers(server, anything as HandlerDeps, anything as ServerHandlerContext);
  registerGuiRpcHandlers(server, anything as HandlerDeps, anything as DesktopServices);
  const wanted = Object.values(CHANNEL_MAP).filter(({ type }) => type === 'invoke');
  const missing = wanted.map(({ channel }) => channel).filter((channel) => !served.has(channel));
  expect(missing.toSorted()).toEqual([...NOT_SERVED_YET].toSorted());
});
