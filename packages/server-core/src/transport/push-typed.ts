import type { BroadcastChannel, BroadcastEventMap } from '@velto/shared/protocol/broadcast';
import type { PushTarget, RpcServer } from './types.ts';

/** The server's `push` as a function; the compiler checks the channel's payload. */
export function pushTyped<K extends BroadcastChannel>(
  server: Pick<RpcServer, 'push'>,
  channel: K,
  target: PushTarget,
  ...args: BroadcastEventMap[K]
): void {
  server.push(channel, target, ...args);
}
