import { expect, it } from 'vitest';
import { browserFlags } from './browser-flags.ts';
import { answerChallenge } from './proxy-login.ts';

const proxy = { httpProxy: 'http://me:p%40ss@proxy:8080', noProxy: ['.example.com', '10.0.0.1', '[::1]', '*'] };

it('keeps the password out of the flags, and passes by subdomains as our own requests do', () => {
  const flags = browserFlags({
    profile: 'pane',
    profileDir: '',
    startUrl: '',
    servedAt: '',
    visible: true,
    asRoot: false,
    proxy,
  });
  expect(flags.filter((flag) => flag.startsWith('--proxy'))).toEqual([
    '--proxy-server=http=http://proxy:8080',
    '--proxy-bypass-list=example.com;*.example.com;10.0.0.1;[::1];*',
  ]);
});

it.each([
  ['Proxy', 'http://proxy:8080', { response: 'ProvideCredentials', username: 'me', password: 'p@ss' }],
  ['Proxy', 'http://other:8080', { response: 'Default' }],
  ['Server', 'http://proxy:8080', { response: 'Default' }],
])('answers the %s at %s with %j', (source, origin, expected) => {
  expect(answerChallenge({ source, origin }, proxy)).toEqual(expected);
});
