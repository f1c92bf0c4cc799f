/*
 * Checks the shared channel table against its naming rule and against the client API, and then the
 * builder that makes functions of a channel map. The table tests read the real `RPC_CHANNELS` and
 * `CHANNEL_MAP`. The builder test needs no server, as a stub client records what reaches it.
 */
import { RPC_CHANNELS, RECONNECTED_CHANNEL } from '@velto/shared/protocol/channels';
import { isLocalOnly } from '@velto/shared/protocol/routing';
import { describe, expect, it, vi } from 'vitest';
import { buildClientApi } from './build-client-api.ts';
import { CHANNEL_MAP } from './channel-map/index.ts';
import { invoke, listener } from './channel-map/entry.ts';

const channels = Object.entries(RPC_CHANNELS).flatMap(([group, table]) =>
  Object.entries(table).map(([constant, channel]) => ({ group, constant, channel })),
);

describe('channel table', () => {
  it('names every channel once, by its group and its constant', () => {
    expect(new Set(channels.map(({ channel }) => channel)).size).toBe(channels.length);
    for (const { group, constant, channel } of channels) {
      // `GET_WORKSPACE` in the group `window` must read `window:getWorkspace`. `browserPane` and
      // `OAuth` are spelled in ways that the rule alone would miss.
      const words = constant.toLowerCase().split('_');
      const name = words.map((word, index) => (index ? word.charAt(0).toUpperCase() + word.slice(1) : word)).join('');
      const prefix = group === 'browserPane' ? 'browser-pane' : group;
      expect(channel).toBe(`${prefix}:${name.replace('Oauth', 'OAuth')}`);
    }
  });

  it('keeps on this machine what concerns this machine', () => {
    expect(isLocalOnly(RPC_CHANNELS.window.GET_WORKSPACE)).toBe(true);
    expect(isLocalOnly(RPC_CHANNELS.file.READ_USER_ATTACHMENT)).toBe(true);
    expect(isLocalOnly(RPC_CHANNELS.file.READ_ATTACHMENT)).toBe(false);
    expect(isLocalOnly(RPC_CHANNELS.sessions.GET)).toBe(false);
  });

  it('has a channel for every operation of the client API, and no operation twice', () => {
    const known = new Set<string>([RECONNECTED_CHANNEL, ...channels.map(({ channel }) => channel)]);
    const used = Object.values(CHANNEL_MAP).map(({ channel }) => channel);
    expect(used.filter((channel) => !known.has(channel))).toEqual([]);
    // Keeps the second and later uses of a channel, so a failure names the repeated ones.
    expect(used.filter((channel, index) => used.indexOf(channel) !== index)).toEqual([]);
  });
});

it('builds functions that pass on arguments, results and subscriptions', async () => {
  const answer = Promise.resolve(5);
  const unsubscribe = () => {};
  const client = { invoke: vi.fn(() => answer), on: vi.fn(() => unsubscribe), handleCapability: vi.fn() };
  // `browserPane` is a function and a namespace at once, and its members stand before it, so the
  // builder must not lose them on reaching the function. Names split at the first dot only, which
  // leaves `on.moved` as a member.
  const map = {
    getSessions: invoke('sessions:get'),
    getText: invoke('sessions:get', String),
    'browserPane.list': invoke('browser-pane:list'),
    'browserPane.on.moved': listener('browser-pane:removed'),
    browserPane: invoke('browser-pane:focus'),
    onRemoved: listener('browser-pane:removed'),
  };
  const api = buildClientApi(client, map) as unknown as Record<string, (...args: unknown[]) => unknown> & {
    browserPane: Record<string, unknown>;
  };
  // Without a transform the client's own promise comes back, not a wrapped one.
  expect(api.getSessions!('a', 2)).toBe(answer);
  expect(client.invoke).toHaveBeenCalledWith('sessions:get', 'a', 2);
  expect(await api.getText!()).toBe('5');
  expect(Object.keys(api.browserPane)).toEqual(['list', 'on.moved']);
  const callback = () => {};
  expect(api.onRemoved!(callback)).toBe(unsubscribe);
  expect(client.on).toHaveBeenCalledWith('browser-pane:removed', callback);
  // The stub has no `isChannelAvailable`, and the answer must be true all the same.
  expect(api.isChannelAvailable!('')).toBe(true);
});
