import type { BroadcastChannel, BroadcastEventMap } from '@velto/shared/protocol/broadcast';
import type { PushTarget, RpcServer } from './types.ts';

/** `push`, with the channel's payload checked by the compiler. */
export function pushTyped<K extends BroadcastChannel>(
  server: Pick<RpcServer, 'push'>,
  channel: K,
  target: PushTarget,
  ...args: BroadcastEventMap[K]
): void {
  server.push(channel, target, ...args);
}
