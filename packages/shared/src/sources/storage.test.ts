/*
 * Runs the source store against a fresh workspace on disk, from creating a source to deleting it.
 * Several tests read or rewrite config.json directly, past the store, to see what it writes and
 * how it copes with files edited by hand. Tables at the end check the tagline of a guide and the
 * service guessed from a URL.
 */
import { cpSync, existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createSource } from './create.ts';
import { getSourceCredentialManager } from './credential-manager.ts';
import { extractTagline, parseGuideMarkdown, starterGuide } from './guide.ts';
import { inferGoogleServiceFromUrl as google, inferMicrosoftServiceFromUrl as microsoft } from './infer-service.ts';
import { sourcesForWindows } from './inline-secrets.ts';
import { addSource, freshWorkspace } from './source-fixture.ts';
import * as store from './storage.ts';

const credentials = getSourceCredentialManager();
const api = { baseUrl: 'http://localhost/v2', authType: 'header' } as const;
let root: string;
const file = (slug = 'tracker') => join(store.getSourcePath(root, slug), 'config.json');

beforeEach(() => void (root = freshWorkspace()));
afterEach(() => void vi.unstubAllGlobals());

test('a new source gets a free slug, never that of a built-in server', async () => {
  const slugs = [];
  for (const name of ['My API!', 'my api', '日本語', 'Session', 'a'.repeat(60)]) {
    slugs.push((await createSource(root, { name, type: 'mcp' })).slug);
  }
  // The second name gives my-api again and so gets a number, a name without usable letters falls
  // back to source, session is taken by a built-in server, and 60 letters are cut to 50.
  expect(slugs).toEqual(['my-api', 'my-api-2', 'source', 'session-2', 'a'.repeat(50)]);
});

test('only the block of its type and a valid icon are kept; an invalid source leaves nothing', async () => {
  const config = await createSource(root, { name: 'A', type: 'api', api, mcp: { url: 'x' }, icon: '<svg/>' });
  // The inner matcher fits either name, so a single key called mcp or icon is enough to fail this.
  expect(Object.keys(config)).not.toEqual(expect.arrayContaining([expect.stringMatching(/^(mcp|icon)$/)]));
  await expect(createSource(root, { name: 'B', type: 'mcp', mcp: {} })).rejects.toThrow('Invalid source config: mcp:');
  expect(existsSync(store.getSourcePath(root, 'b'))).toBe(false);
});

test('the logo comes from the site, and does not undo a change made meanwhile', async () => {
  const page =
    '<head><link rel="mask-icon" href="/m.svg"><link rel="icon" sizes="32x32" href="s.png"><link rel="apple-touch-icon" sizes="180x180" href="/l.png"></head>';
  vi.stubGlobal('fetch', async (url: string) => {
    // A change made during each request, which createSource must not overwrite with its older
    // copy. As renameSource throws for a missing source, the record has to be on disk before the
    // first request.
    store.renameSource(root, 'a', 'Renamed');
    return new Response(page, { headers: { 'content-type': url.endsWith('/l.png') ? 'image/png' : 'text/html' } });
  });
  await createSource(root, { name: 'A', type: 'api', api: { ...api, baseUrl: 'https://api.example.com' } });
  expect(store.loadSource(root, 'a')).toMatchObject({
    config: { name: 'Renamed', icon: 'https://api.example.com/l.png' },
    iconPath: expect.stringMatching(/icon\.png$/),
  });
});

test('saving keeps unknown keys and portable paths, and an unchanged mark writes nothing', () => {
  const path = join(homedir(), 'projects');
  const handWritten = { type: 'local', local: { path }, note: 'mine' } as const;
  addSource(root, handWritten);
  store.markSourceAuthenticated(root, 'tracker');
  const { ino } = statSync(file());
  store.markSourceAuthenticated(root, 'tracker');
  // The same inode shows that the file was not replaced: markSource finds its three compared
  // fields unchanged, with connectionError undefined on both sides, and doesn't save.
  expect(statSync(file()).ino).toBe(ino);
  expect(JSON.parse(readFileSync(file(), 'utf8'))).toMatchObject({ note: 'mine', local: { path: '~/projects' } });
  expect(store.loadSourceConfig(root, 'tracker')?.local).toEqual({ path });
});

test('a status or date that an agent made up counts as none, and can be recorded anew', () => {
  addSource(root, { type: 'mcp', mcp: { url: 'http://localhost/mcp' } });
  const stored = JSON.parse(readFileSync(file(), 'utf8'));
  const madeUp = { connectionStatus: 'pending', lastTestedAt: '2026-01-31T12:00:00Z' };
  writeFileSync(file(), JSON.stringify({ ...stored, ...madeUp }));
  expect(store.loadSource(root, 'tracker')!.config).toEqual(stored);
  // Works only because loading dropped both made-up values. The mark would replace the status, but
  // the date would stay in the record and fail the schema check in saveSourceConfig.
  store.markSourceAuthenticated(root, 'tracker');
  expect(store.loadSourceConfig(root, 'tracker')).toMatchObject({ connectionStatus: 'connected' });
});

test('numbers among the variables and arguments in one text are taken as they are meant', () => {
  addSource(root, { type: 'mcp', mcp: { transport: 'stdio', command: 'npx' } });
  const stored = JSON.parse(readFileSync(file(), 'utf8'));
  // On loading, the text is split at spaces outside quotes and loses the quotes but not the
  // backslash, which makes three arguments. Among the variables, 3000 and true become texts and
  // null is left out.
  const mcp = {
    ...stored.mcp,
    args: String.raw`-y tracker --in="C:\My files"`,
    env: { PORT: 3000, DEBUG: true, NONE: null },
  };
  writeFileSync(file(), JSON.stringify({ ...stored, mcp }));
  const [shown] = sourcesForWindows(store.loadWorkspaceSources(root));
  expect(shown!.config.mcp).toMatchObject({
    args: ['-y', 'tracker', String.raw`--in=C:\My files`],
    env: { PORT: '3000', DEBUG: 'true' },
  });
});

test('a copied folder is a source of its own', async () => {
  await credentials.save(addSource(root, { api }), { value: 'key' });
  cpSync(store.getSourcePath(root, 'tracker'), store.getSourcePath(root, 'copy'), { recursive: true });
  // The copied file still says tracker as its slug. Loading puts the folder's name in its place;
  // without that, this would rename the original.
  store.renameSource(root, 'copy', 'Copy');
  expect(store.loadSourceConfig(root, 'tracker')?.name).toBe('Tracker');
  expect(await credentials.load(store.loadSourceOrThrow(root, 'copy'))).toBeNull();
});

// The changes are functions because the table is built before beforeEach has set root.
test.each([
  ['is deleted', () => store.deleteSource(root, 'tracker')],
  ['becomes public', () => addSource(root, { api: { ...api, authType: 'none' } })],
])('no key stays when a source %s', async (_name, change) => {
  const source = addSource(root, { api });
  await credentials.save(source, { value: 'key' });
  change();
  // Asks with the source as it was before the change, which still leads to where the key was kept;
  // a deleted one could not be loaded again.
  expect(await credentials.load(source)).toBeNull();
});

// A placeholder in parentheses doesn't count, so the first line under Scope is taken, with either
// kind of line ending. An untouched starter guide has no tagline.
test.each([
  ['# Linear\n\nIssue tracking\n', 'Issue tracking'],
  ['# Linear\n\n(Add one)\n## Scope\nAll teams\nand more', 'All teams'],
  ['# Linear\r\n\r\n(Add one)\r\n## Scope\r\nAll teams\r\nand more', 'All teams'],
  [starterGuide('Linear').raw, null],
])('the tagline of %j', (raw, tagline) => expect(extractTagline(parseGuideMarkdown(raw))).toBe(tagline));

// On a shared host the path decides, a host that merely begins like a Google one doesn't count,
// and text that is no URL gives undefined instead of throwing.
test.each([
  [google, 'https://www.googleapis.com/gmail/v1/users', 'gmail'],
  [google, 'https://www.googleapis.com/oauth2/v2', undefined],
  [google, 'https://gmail.googleapis.com.evil.example', undefined],
  [microsoft, 'https://graph.microsoft.com/v1.0/me/mailFolders', 'outlook'],
  [microsoft, 'no address', undefined],
])('service %#', (infer, url, service) => expect(infer(url)).toBe(service));
