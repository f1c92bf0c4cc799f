import type { RECONNECTED_CHANNEL } from '@velto/shared/protocol/channels';
import type { BroadcastChannel, BroadcastEventMap } from '@velto/shared/protocol/broadcast';
import type { RequestChannel, RpcContract } from '@velto/shared/protocol/contract/index';

type Signature = (...args: never[]) => unknown;

export interface InvokeEntry<F extends Signature = Signature> {
  type: 'invoke';
  channel: string;
  transform?: (result: unknown) => unknown;
  /** Only for the compiler: the operation as the handler answers it, without its context. */
  signature?: F;
}

export interface ListenerEntry<A extends unknown[] = unknown[]> {
  type: 'listener';
  channel: string;
  /** Only for the compiler: what the push carries. */
  payload?: A;
}

export type ChannelMapEntry = InvokeEntry | Omit<ListenerEntry, 'payload'>;

/** From method name to operation; "browserPane.list" is the method `list` of the namespace `browserPane`. */
export type ChannelMap = Readonly<Record<string, ChannelMapEntry>>;

export function invoke<K extends RequestChannel>(
  channel: K,
  transform?: (result: unknown) => unknown,
): InvokeEntry<RpcContract[K]> {
  return transform ? { type: 'invoke', channel, transform } : { type: 'invoke', channel };
}

export function listener<K extends BroadcastChannel | typeof RECONNECTED_CHANNEL>(
  channel: K,
): ListenerEntry<K extends BroadcastChannel ? BroadcastEventMap[K] : [isStale: boolean]> {
  return { type: 'listener', channel };
}
