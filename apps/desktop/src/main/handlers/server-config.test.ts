/*
 * Checks two decisions about the host's own server with plain data, without opening a port: what
 * its status reports, and which settings it starts with.
 */
import { describe, expect, it } from 'vitest';
import { decideServerSettings, type RunningServer } from '../host/server-settings.ts';
import { serverStatus } from './server-config.ts';

/**
 * A private server: it listens on loopback only, at a port that differs from the configured one.
 */
const off: RunningServer = {
  enabled: false,
  host: '127.0.0.1',
  port: 40_123,
  tls: false,
  token: 't',
  isInsecureBind: false,
};
const on: RunningServer = { ...off, enabled: true, host: '0.0.0.0', port: 9100, isInsecureBind: true };
/**
 * The addresses that `displayHost` must pass over, loopback and IPv6, come before the one it
 * should choose.
 */
const lan = {
  lo: [{ family: 'IPv4' as const, internal: true, address: '127.0.0.1' }],
  eth0: [
    { family: 'IPv6' as const, internal: false, address: 'fe80::1' },
    { family: 'IPv4' as const, internal: false, address: '10.0.0.7' },
  ],
};

describe('the status of the own server', () => {
  // The first row differs in port, 40123 against 9100, yet needs no restart, because the saved
  // port counts only while the server is enabled.
  it.each([
    ['the port of a private server', off, { enabled: false, port: 9100 }, false],
    ['switching it on', off, { enabled: true, port: 9100 }, true],
    ['nothing', on, { enabled: true, port: 9100, token: 't' }, false],
    ['another port', on, { enabled: true, port: 9101, token: 't' }, true],
    ['another token', on, { enabled: true, port: 9100, token: 'u' }, true],
    ['a certificate', on, { enabled: true, port: 9100, token: 't', tlsCertPath: 'c', tlsKeyPath: 'k' }, true],
  ])('knows whether %s needs a restart', (_what, running, saved, restart) => {
    expect(serverStatus(running, saved, lan).needsRestart).toBe(restart);
  });

  it('names an address that other machines can reach', () => {
    expect(serverStatus(on, { enabled: true, port: 9100 }, lan)).toMatchObject({
      host: '0.0.0.0',
      url: 'ws://10.0.0.7:9100',
    });
  });
});

it('listens to other machines only when the user switched that on', () => {
  const own = decideServerSettings({ enabled: false, port: 9100, token: 'saved', tlsCertPath: 'c', tlsKeyPath: 'k' });
  // Port 0 lets the system pick a free one. The saved port, certificate and token are all left
  // aside, and the token is 64 hex digits instead.
  expect(own).toMatchObject({ host: '127.0.0.1', port: 0 });
  expect(own.tlsFiles).toBeUndefined();
  expect(own.token).toMatch(/^[0-9a-f]{64}$/);
  const token = 'a-saved-token-0123456789';
  const shared = decideServerSettings({ enabled: true, port: 9100, token });
  expect(shared).toMatchObject({ host: '0.0.0.0', port: 9100, token, isInsecureBind: true });
  // Seven characters are too few for a shared server, so it falls back to loopback and reports the
  // problem.
  expect(decideServerSettings({ enabled: true, port: 9100, token: 'hunter2' })).toMatchObject({
    enabled: false,
    host: '127.0.0.1',
    problem: expect.stringContaining('too short'),
  });
});
