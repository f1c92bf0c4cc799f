/*
 * Pins how typed text becomes an address: http for localhost and numeric hosts, https for other
 * names, and a search for the rest, as `教程node.js` is not in Latin script.
 */
import { expect, test } from 'vitest';
import { resolveAddress } from './addresses.ts';

test.each([
  ['localhost:3000/login', 'http://localhost:3000/login'],
  ['192.168.1.1', 'http://192.168.1.1'],
  [' example.com?q=1 ', 'https://example.com?q=1'],
  ['müller.de', 'https://müller.de'],
  ['http://example.com', 'http://example.com'],
  ['red shoes', 'https://duckduckgo.com/?q=red%20shoes'],
  ['教程node.js', `https://duckduckgo.com/?q=${encodeURIComponent('教程node.js')}`],
])('%s leads to %s', (typed, address) => expect(resolveAddress(typed)).toBe(address));
