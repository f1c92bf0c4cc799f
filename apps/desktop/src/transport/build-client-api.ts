/*
 * Turns a table of channels into an object of functions. Each entry becomes a function bound to
 * the client: a listener subscribes through `on`, anything else calls `invoke` and passes the
 * answer through the entry's `transform` if it has one. Building the object sends nothing; only
 * calling its functions does.
 */
import type { RpcClient } from '@velto/server-core/transport/types';
import type { ChannelMap, ChannelMapEntry } from './channel-map/entry.ts';
import type { ApiOf } from './client-api.ts';

type ApiFunction = (...args: never[]) => unknown;

/** Makes the map's operations callable on `client`. A key with a dot becomes a member of a namespace. */
export function buildClientApi<M extends ChannelMap>(
  client: RpcClient,
  channelMap: M,
  isChannelAvailable: (channel: string) => boolean = () => true,
): ApiOf<M> {
  const api: Record<string, unknown> = {};
  const namespaces: Record<string, Record<string, ApiFunction>> = {};
  for (const [key, entry] of Object.entries(channelMap)) {
    // Splits at the first dot only: `browserPane.create` becomes `api.browserPane.create`.
    const dot = key.indexOf('.');
    if (dot === -1) api[key] = apiFunction(client, entry);
    else (namespaces[key.slice(0, dot)] ??= {})[key.slice(dot + 1)] = apiFunction(client, entry);
  }
  // Later members win, so a namespace replaces an operation of the same name, and
  // `isChannelAvailable` replaces either.
  return { ...api, ...namespaces, isChannelAvailable } as unknown as ApiOf<M>;
}

function apiFunction(client: RpcClient, entry: ChannelMapEntry): ApiFunction {
  const { channel } = entry;
  if (entry.type === 'listener') return (callback: (...args: unknown[]) => void) => client.on(channel, callback);
  const { transform } = entry;
  if (!transform) return (...args: unknown[]) => client.invoke(channel, ...args);
  return async (...args: unknown[]) => transform(await client.invoke(channel, ...args));
}
