import type { HandlerDeps, ServerHandlerContext } from '@velto/server-core/handlers/deps';
import { registerCoreRpcHandlers } from '@velto/server-core/handlers/index';
import type { RpcServer } from '@velto/server-core/transport/types';
import { expect, it } from 'vitest';
import { registerGuiRpcHandlers, type DesktopServices } from '../main/handlers/index.ts';
import { registerServerConfigHandlers } from '../main/handlers/server-config.ts';
import { CHANNEL_MAP } from './channel-map/index.ts';

/** Operations of features to come whose groups have begun for another reason. Their lines go with their handlers. */
const TO_COME: ReadonlySet<string> = new Set([]);

const groupOf = (channel: string) => channel.split(':')[0]!;

it('has a handler on the desktop for every operation that a page can ask for', () => {
  const served = new Set<string>();
  const server = { handle: (channel: string) => void served.add(channel), push() {} } as unknown as RpcServer;
  // Registering only passes the services on, so anything will do for them.
  const anything: unknown = new Proxy(() => anything, { get: () => anything });
  registerCoreRpcHandlers(server, anything as HandlerDeps, anything as ServerHandlerContext);
  registerGuiRpcHandlers(server, anything as HandlerDeps, anything as DesktopServices);
  registerServerConfigHandlers(server, anything as Parameters<typeof registerServerConfigHandlers>[1]);
  // A group without any handler belongs to a feature that is not built yet; one that has begun must be whole.
  const begun = new Set(Array.from(served, groupOf));
  const wanted = Object.values(CHANNEL_MAP).filter(
    ({ type, channel }) => type === 'invoke' && begun.has(groupOf(channel)),
  );
  const missing = wanted
    .map(({ channel }) => channel)
    .filter((channel) => !served.has(channel) && !TO_COME.has(channel));
  expect(missing).toEqual([]);
});
