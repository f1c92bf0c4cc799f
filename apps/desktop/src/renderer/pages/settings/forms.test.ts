/*
 * Checks the pure functions behind several settings forms, without rendering anything: validation
 * of proxy and server fields, merging of preferences, splitting of release notes, and the rows
 * made from permission patterns. Most cases are tables of input and expected result.
 */
import { expect, it } from 'vitest';
import { findProxyError } from './app/proxy-form.ts';
import { buildPermissionRows } from './permissions/permission-rows.ts';
import { applyPreferenceChanges } from './preferences/preferences-form.ts';
import { findServerFormError } from './server/server-form.ts';
import { parseReleases } from './whats-new/releases.ts';

// Blank text is no error, and spaces around an address are ignored. The last two differ because a
// scheme can't begin with a digit, while 'proxy:' passes for one.
it.each([
  ['  ', undefined],
  [' socks5://proxy:1080 ', undefined],
  ['10.0.0.1:8080', 'settings.app.proxyErrorFormat'],
  ['proxy:8080', 'settings.app.proxyErrorProtocol'],
])('judges the proxy "%s"', (address, error) => expect(findProxyError(address)).toBe(error));

it.each([
  [{ port: '1024' }, undefined],
  [{ port: '65536' }, 'settings.server.portValidation'],
  [{ port: '' }, 'settings.server.portValidation'],
  [{ tlsCertPath: '/cert' }, 'settings.server.privateKeyRequired'],
  [{ tlsKeyPath: '/key' }, 'settings.server.certificateRequired'],
])('judges the server form with %o', (fields, error) => {
  // Each case changes one field of the same enabled form, so the error can be traced to that
  // field.
  expect(
    findServerFormError({ enabled: true, port: '9100', tlsCertPath: '', tlsKeyPath: '', token: '', ...fields }),
  ).toBe(error);
});

// The first case adds a city and keeps the region and the notes. The second clears the city, and
// the location left empty by that disappears too.
it.each([
  [{ notes: 'n', location: { region: 'r' } }, { city: 'c' }, { notes: 'n', location: { region: 'r', city: 'c' } }],
  [{ uiLanguage: 'de', location: { city: 'c' } }, { city: '' }, { uiLanguage: 'de' }],
])('changes only the edited preferences of %o', (file, changes, expected) => {
  expect(JSON.parse(applyPreferenceChanges(JSON.stringify(file), changes, 7))).toEqual({ ...expected, updatedAt: 7 });
});

// The middle release has a heading but no body and is dropped; the last has no heading, so its
// version and title stay empty.
it('splits release notes, and drops a release without a body', () => {
  expect(parseReleases('# v1.4.0 — Fast\nText\n---\n# 1.3.0 - Empty\n---\nPlain')).toEqual([
    { version: 'v1.4.0', title: 'Fast', body: 'Text' },
    { version: '', title: '', body: 'Plain' },
  ]);
});

it('gives every denied pattern one row', () => {
  // 'cat' is both allowed and denied and must come out as denied only; 'rm' is denied twice and
  // must give one row.
  const config = {
    allowedBashPatterns: ['ls', 'cat'],
    deniedBashPatterns: ['cat', 'rm', 'rm'],
    blockedTools: ['Write'],
  };
  const rows = buildPermissionRows(config, { writeTo: String });
  expect(rows.map(({ access, pattern }) => `${access} ${pattern}`)).toEqual(['allowed ls', 'denied cat', 'denied rm']);
});
