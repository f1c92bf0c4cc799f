import { expect, it } from 'vitest';
import { toPageAddress } from './server-url.ts';

it.each([
  ['ws://[::1]:9100/rpc', 'ws://localhost:9100/rpc'],
  // The certificate is made out to the address.
  ['wss://[::1]:9100', 'wss://[::1]:9100'],
  ['ws://[fd00::2]:9100', 'ws://[fd00::2]:9100'],
  ['ws://127.0.0.1:9100', 'ws://127.0.0.1:9100'],
])('a page reaches %s at %s', (url, address) => {
  expect(toPageAddress(url)).toBe(address);
});
