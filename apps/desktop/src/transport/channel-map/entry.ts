/*
 * Defines the two kinds of entry and the functions that build them. The literal `type` tells the
 * kinds apart, and the channel's own type is kept in `K`, from which `index.ts` works out the
 * channels reached.
 */
import type { RECONNECTED_CHANNEL } from '@velto/shared/protocol/channels';
import type { BroadcastChannel } from '@velto/shared/protocol/broadcast';
import type { RequestChannel } from '@velto/shared/protocol/contract/index';

export type HeardChannel = BroadcastChannel | typeof RECONNECTED_CHANNEL;

export interface InvokeEntry<K extends RequestChannel = RequestChannel> {
  type: 'invoke';
  channel: K;
  transform?: (result: unknown) => unknown;
}

export interface ListenerEntry<K extends HeardChannel = HeardChannel> {
  type: 'listener';
  channel: K;
}

export type ChannelMapEntry = InvokeEntry | ListenerEntry;

/** From method name to operation; "browserPane.list" is the method `list` of the namespace `browserPane`. */
export type ChannelMap = Readonly<Record<string, ChannelMapEntry>>;

export function invoke<K extends RequestChannel>(channel: K, transform?: (result: unknown) => unknown): InvokeEntry<K> {
  // Without a transform the key is left out altogether, not set to `undefined`, so `'transform' in
  // entry` is false.
  return transform ? { type: 'invoke', channel, transform } : { type: 'invoke', channel };
}

export function listener<K extends HeardChannel>(channel: K): ListenerEntry<K> {
  return { type: 'listener', channel };
}
