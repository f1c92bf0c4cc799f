/*
 * Checks which address a webhook gets from the local server's status, with server mode off and on.
 */
import { expect, it } from 'vitest';
import { ownServer, webhookAddress } from './webhook-address.ts';

// The third case also covers a default port, which URL parsing drops, and the brackets of an IPv6
// host.
it.each([
  [false, 'ws://127.0.0.1:40123', undefined],
  [true, 'ws://10.0.0.7:9100', 'http://10.0.0.7:9100/api/triggers/w/news'],
  [true, 'wss://[::1]:443', 'https://[::1]:443/api/triggers/w/news'],
])('with server mode %s at %s a webhook has the address %s', (enabled, url, address) => {
  expect(webhookAddress(ownServer({ enabled, url }), 'w', 'news')).toBe(address);
});
