import { expect, test } from 'vitest';
import { mayReceive } from './server-of.ts';

const GIVEN_FOR = 'https://api.example.com/v1';

test.each<[string, boolean, string?]>([
  // The same server, however it is written.
  ['https://API.Example.com/v1', true],
  ['HTTPS://api.example.com:443', true],
  [' https://api.example.com/other?key=a#b ', true],
  ['https://user:password@api.example.com/', true],
  ['wss://api.example.com/socket', true],
  ['https://xn--bcher-kva.example', true, 'https://bücher.example'],
  ['https://[0:0:0:0:0:0:0:1]:8443', true, 'https://[::1]:8443'],
  ['http://127.1:8080/v1', true, 'http://127.0.0.1:8080'],
  // An address that now encrypts reaches the same server; one that no longer does tells the secret to everybody.
  ['https://api.example.com', true, 'http://api.example.com'],
  ['wss://api.example.com:9100', true, 'ws://api.example.com:9100'],
  ['http://api.example.com/v1', false],
  ['ws://api.example.com/v1', false],
  // Others, however alike they look.
  ['https://api.example.co/v1', false],
  ['https://api.example.com:8443/v1', false],
  ['https://api.example.com.evil.example/v1', false],
  ['https://api.example.com@evil.example/v1', false],
  ['https://evil.example/api.example.com', false],
  ['https://аpi.example.com/v1', false],
  // Without the dot, the network may look the name up within its own domain first.
  ['https://api.example.com./v1', false],
  // Another program may listen at each of these.
  ['http://127.0.0.1:8080', false, 'http://localhost:8080'],
  ['http://[::1]:8080', false, 'http://localhost:8080'],
  // No addresses, as long as nobody completes them.
  ['localhost:8080', false, 'localhost:9090'],
  ['b.example:443', false, 'a.example:443'],
  ['openai', false, 'anthropic'],
  ['openai', true, 'openai'],
])('%j may receive a secret: %s', (address, isAllowed, givenFor = GIVEN_FOR) => {
  expect(mayReceive([address], [givenFor])).toBe(isAllowed);
});

test('a secret that several servers get goes to none besides', () => {
  const [api, signIn, other] = ['https://api.example', 'https://login.example', 'https://other.example'];
  expect(mayReceive([signIn, api], [api, signIn])).toBe(true);
  expect(mayReceive([api], [api, signIn])).toBe(true);
  expect(mayReceive([api, other], [api, signIn])).toBe(false);
  expect(mayReceive([api], [])).toBe(false);
});
