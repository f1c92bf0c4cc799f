/*
 * Checks the sorting of hosts into private and public. None of these hosts reaches a DNS lookup,
 * since an address or the name alone decides.
 */
import { expect, it } from 'vitest';
import { isPrivateHost } from './private-address.ts';

const PRIVATE =
  'localhost app.localhost localhost. printer nas.local 127.0.0.1 127.9.9.9 0.0.0.0 10.1.2.3 172.31.0.1 192.168.1.1 ' +
  '169.254.169.254 100.64.0.1 [::1] [::] [fe80::1] [fd12::1] [::ffff:7f00:1] [::ffff:c0a8:101] [64:ff9b::7f00:1]';

// Each host goes through URL first, which may rewrite it, as it does before a request.
it.each(PRIVATE.split(' '))('%s is no business of strangers', async (host) => {
  expect(await isPrivateHost(new URL(`http://${host}`).hostname)).toBe(true);
});

it.each(['93.184.216.34', '172.32.0.1', '192.169.0.1', '[2606:2800:220:1::1]'])('%s is public', async (host) => {
  expect(await isPrivateHost(host)).toBe(false);
});
