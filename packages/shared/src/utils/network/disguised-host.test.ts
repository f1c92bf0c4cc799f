import { expect, it } from 'vitest';
import { disguisedHost } from './disguised-host.ts';

it.each([
  ['https://bank.example/login', 'https://evil.example/', 'evil.example'],
  ['Sign in at https://bank.example', 'https://bank.example.evil.example/', 'bank.example.evil.example'],
  ['bank.com', 'https://evil.example:8443/bank.com', 'evil.example:8443'],
  ['https://bank.example@evil.example', 'https://bank.example@evil.example', 'evil.example'],
  ['https://р\u0430ypal.com', 'https://р\u0430ypal.com', 'xn--ypal-43d9g.com'],
  ['www.bank.example/a', 'https://bank.example/b', undefined],
  ['bank.com', 'https://docs.bank.com/', undefined],
  ['README.md', 'https://github.com/a/b', undefined],
  ['Node.js', 'https://nodejs.org', undefined],
  ['the docs, v1.2', 'https://a.example', undefined],
  ['https://a.example', 'mailto:a@b.example', undefined],
])('the words %j on a link to %s hide %j', (words, target, host) => expect(disguisedHost(words, target)).toBe(host));
