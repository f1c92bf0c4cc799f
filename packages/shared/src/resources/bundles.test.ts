import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { changeAutomationsFile } from '../automations/config-file.ts';
import { withConfigMutex } from '../automations/locks.ts';
import { saveConfig } from '../config/storage.ts';
import { addWorkspace } from '../config/workspaces.ts';
import { untilWritten } from '../utils/disk/awaited-writes.ts';
import { exportResources, importResources, sanitizeSourceConfig, validateResourceBundle } from './bundles.ts';
import { sanitizeAutomationMatcher } from './strip-secrets.ts';
import type { AutomationBundleEntry, ResourceBundle, ResourceImportMode } from './types.ts';

let from: string;
let to: string;
beforeEach(() => {
  from = mkdtempSync(join(tmpdir(), 'velto-from-'));
  to = mkdtempSync(join(tmpdir(), 'velto-to-'));
});
afterEach(() => [from, to].forEach((root) => rmSync(root, { recursive: true, force: true })));

function write(root: string, path: string, content: unknown) {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), typeof content === 'string' ? content : JSON.stringify(content));
}
const read = (root: string, path: string) => readFileSync(join(root, path), 'utf8');
const readAutomations = (root: string) => JSON.parse(read(root, 'automations.json'));

const source = {
  id: 'linear_1a2b3c4d',
  name: 'Linear',
  slug: 'linear',
  enabled: true,
  provider: 'linear',
  type: 'mcp',
  createdAt: 1,
  updatedAt: 1,
  isAuthenticated: true,
  connectionStatus: 'connected',
  mcp: { transport: 'http', url: 'https://mcp.linear.app/mcp', authType: 'oauth', headers: { 'X-Token': 'secret' } },
};
const prompt = { type: 'prompt', prompt: 'Hello' };
const file = (relativePath: string, text = 'x') => ({
  relativePath,
  contentBase64: Buffer.from(text).toString('base64'),
  size: text.length,
});
const bundleOf = (resources: ResourceBundle['resources']): ResourceBundle => ({ version: 1, exportedAt: 1, resources });

const clearSourceCredentials = vi.fn(async () => {});
const importInto = (bundle: ResourceBundle, mode: ResourceImportMode = 'skip') =>
  importResources(to, bundle, mode, { clearSourceCredentials: clearSourceCredentials.mockClear() });

test('chosen resources travel without their secrets', async () => {
  write(from, 'config.json', { id: 'ws_1', name: 'Home' });
  write(from, 'sources/linear/config.json', source);
  write(from, 'sources/linear/guide.md', '# Guide');
  write(from, 'sources/linear/.credential-cache.json', '{}');
  write(from, 'skills/write/SKILL.md', 'skill');
  write(from, 'skills/empty/notes.md', 'no skill');
  const webhook = {
    type: 'webhook',
    url: 'https://example.com',
    auth: { type: 'bearer', token: 'secret' },
    headers: { 'X-Api-Key': 'pa$word', Authorization: 'Bearer $VELTO_WH_TOKEN', Accept: 'text/plain' },
  };
  const matchers = [
    { name: 'Tell', actions: [webhook] },
    { id: 'b', name: 'Twice', actions: [prompt] },
  ];
  write(from, 'automations.json', {
    automations: { LabelAdd: matchers, FlagChange: [{ id: 'c', name: 'Twice', actions: [prompt] }] },
  });

  const { bundle, warnings } = await exportResources(from, {
    sources: 'all',
    skills: 'all',
    automations: ['Tell', 'Twice', 'x'],
  });
  expect(warnings).toEqual([
    "Source 'linear': stripped mcp.headers (may contain auth tokens)",
    "Automation name 'Twice' matched 2 automations",
    "Automation selector 'x' did not match any automation",
    "Automation 'Tell': stripped webhook auth credentials",
    "Automation 'Tell': stripped webhook header 'X-Api-Key'",
  ]);
  expect(JSON.stringify(bundle)).not.toMatch(/secret|pa\$word/);
  expect(bundle).toMatchObject({
    sourceWorkspace: 'Home',
    resources: {
      sources: [{ slug: 'linear', config: { connectionStatus: 'needs_auth', isAuthenticated: false } }],
      automations: [
        { name: 'Tell', matcher: { actions: [{ headers: { Accept: 'text/plain' } }] } },
        { id: 'b' },
        { id: 'c' },
      ],
    },
  });
  expect(bundle.resources.sources![0]!.files.map(({ relativePath }) => relativePath)).toEqual(['guide.md']);
  expect(readAutomations(from).automations.LabelAdd[0]).not.toHaveProperty('id');

  const result = await importInto(JSON.parse(JSON.stringify(bundle)) as ResourceBundle);
  expect(result).toMatchObject({
    sources: { imported: ['linear'], failed: [] },
    skills: { imported: ['write'] },
    automations: { imported: ['Tell', 'Twice', 'Twice'] },
  });
  expect([read(to, 'sources/linear/guide.md'), read(to, 'skills/write/SKILL.md')]).toEqual(['# Guide', 'skill']);
});

const KEY = 'k3yk3yk3yk3yk3yk3yk3yk3yk3y';

test.each([
  [{ mcp: { command: 'npx', args: ['server', '--api-key', KEY] } }, 'mcp.args'],
  [{ mcp: { url: `https://mcp.example/mcp?api_key=${KEY}` } }, 'mcp.url'],
  [{ api: { baseUrl: `https://ada:${KEY}@api.example` } }, 'api.baseUrl'],
  [{ api: { testEndpoint: { method: 'GET', path: '/me', headers: { 'X-Api-Key': KEY } } } }, 'api.testEndpoint'],
  [{ api: { oauth: { tokenUrl: 'https://a.example', extraParams: { secret: KEY } } } }, 'api.oauth'],
  [{ browser: { startUrl: `https://shop.example/?token=${KEY}` } }, 'browser.startUrl'],
])('a key in %j stays behind, and its owner is warned', (block, place) => {
  const { config, warnings } = sanitizeSourceConfig({ slug: 'shop', ...block });
  expect(JSON.stringify(config)).not.toContain(KEY);
  expect(warnings).toEqual([`Source 'shop': stripped secrets in ${place}`]);
});

test.each([
  { url: `https://hooks.example/services/T01/B02/${KEY}` },
  { url: 'https://hooks.example/hooks/catch/1234567/k3yk3y/' },
  { url: `https://chat.example/bot123456:${KEY}/send` },
  { url: 'https://hooks.example/in/garden-k3yk3y' },
  { url: 'https://a.example', headers: { Cookie: KEY } },
  { url: 'https://a.example', headers: { 'X-Garden': 'k3yk3y' } },
  { url: 'https://a.example', body: { text: 'See https://a.example/?x=k3yk3y' } },
  { url: 'https://a.example', body: { chat: 1, access_token: KEY } },
])("a webhook's key in %j stays behind", (fields) => {
  const { matcher, warnings } = sanitizeAutomationMatcher({ actions: [{ type: 'webhook', ...fields }] }, 'Tell');
  expect(JSON.stringify(matcher)).not.toContain('k3yk3y');
  expect(warnings).toHaveLength(1);
});

test('a secret that is known stays behind wherever it is quoted', async () => {
  vi.stubEnv('GARDEN_TOKEN', 'opensesame');
  vi.stubEnv('GIT_AUTHOR_EMAIL', 'ada@garden.example');
  write(from, 'skills/write/SKILL.md', 'Größe: ada@garden.example signs in with opensesame.');
  const { bundle, warnings } = await exportResources(from, { skills: 'all' });
  vi.unstubAllEnvs();
  await importInto(bundle);
  expect(read(to, 'skills/write/SKILL.md')).toBe('Größe: ada@garden.example signs in with [REDACTED].');
  expect(warnings).toEqual(["'write': stripped secrets in SKILL.md"]);
});

test('what is no key travels with a webhook', () => {
  const url = 'https://api2.example.com:8443/v1/repos/acme/garden/dispatches?page=2';
  const headers = { Authorization: 'Bearer $VELTO_WH_TOKEN', Accept: 'text/plain' };
  const matcher = { actions: [{ type: 'webhook', url, headers, body: { author: 'Ada', token: '${VELTO_WH_TOKEN}' } }] };
  expect(sanitizeAutomationMatcher(matcher, 'Tell')).toEqual({ matcher, warnings: [] });
});

test('nothing is asked for, nothing comes', async () => {
  expect(await exportResources(from, {})).toMatchObject({ bundle: { resources: {} }, warnings: [] });
  expect((await exportResources(from, { sources: ['../..'], automations: true })).warnings).toEqual([
    'No automations.json found in workspace',
  ]);
  mkdirSync(join(from, 'sources'));
  expect((await exportResources(from, { sources: ['../..'] })).warnings).toEqual([
    "Source '../..' not found, skipping",
  ]);
});

test('what exists stays, or is replaced without the files that others keep beside it', async () => {
  write(to, 'sources/linear/config.json', source);
  write(to, 'sources/linear/old.md', 'old');
  const { headers: _headers, ...mcp } = source.mcp;
  const bundle = bundleOf({
    sources: [{ slug: 'linear', config: { ...source, name: 'New', mcp }, files: [file('new.md')] }],
  });
  expect((await importInto(bundle)).sources.skipped).toEqual(['linear']);
  expect(read(to, 'sources/linear/old.md')).toBe('old');

  expect((await importInto(bundle, 'overwrite')).sources.imported).toEqual(['linear']);
  expect(clearSourceCredentials).toHaveBeenCalledExactlyOnceWith(basename(to), 'linear');
  expect([readdirSync(join(to, 'sources')), readdirSync(join(to, 'sources/linear'))]).toEqual([
    ['linear'],
    ['config.json', 'new.md', 'old.md'],
  ]);
});

test('a replaced source leaves its secrets to no successor, and those of a like-named workspace alone', async () => {
  freshConfigFolder();
  saveConfig({ workspaces: [], activeWorkspaceId: null });
  const [, second] = [from, to].map((folder) => addWorkspace({ name: folder, rootPath: join(folder, 'work') }));
  write(second!.rootPath, 'sources/linear/config.json', source);
  const bundle = bundleOf({ sources: [{ slug: 'linear', config: source, files: [] }] });
  const clear = vi.fn(async () => {});
  await importResources(second!.rootPath, bundle, 'overwrite', { clearSourceCredentials: clear });
  expect(clear).toHaveBeenCalledExactlyOnceWith(`work-${second!.id}`, 'linear');
});

test.each([
  [{ ...source, type: 'unknown' }, file('a.md'), 'Invalid source config: type'],
  [source, file('./Config.json', '{}'), 'A bundled config.json would replace the checked one'],
])('a source that is not sound leaves the old one in place', async (config, bundled, error) => {
  write(to, 'sources/linear/config.json', source);
  const old = read(to, 'sources/linear/config.json');
  const bundle = bundleOf({ sources: [{ slug: 'linear', config, files: [bundled] }], skills: [] });
  const { sources } = await importInto(bundle, 'overwrite');
  expect(sources.failed).toEqual([{ id: 'linear', error: expect.stringContaining(error) }]);
  expect([readdirSync(join(to, 'sources')), read(to, 'sources/linear/config.json')]).toEqual([['linear'], old]);
});

test('an unsound bundle is refused whole', async () => {
  const skills = [
    { slug: 'a', files: [file('SKILL.md'), file('SKILL.md')] },
    { slug: 'a', files: [file('../x')] },
    { slug: '..', files: [] },
  ];
  const automations = [{ id: 'x', event: 'Nothing', matcher: { actions: [] } }];
  const bundle = { ...bundleOf({ skills, automations }), version: 2 } as unknown as ResourceBundle;
  const errors = [
    'Unsupported bundle version: 2',
    "skills[0].files[1]: duplicate path 'SKILL.md'",
    "skills[1]: duplicate slug 'a'",
    'skills[1]: missing SKILL.md',
    'skills[1].files[0]: Path traversal detected: ../x',
    'skills[2]: missing or invalid slug',
    "automations[0]: unknown event type 'Nothing'",
    'automations[0]: matcher must have at least one action',
  ];
  expect(validateResourceBundle(bundle)).toEqual({ valid: false, errors });
  const failed = [{ id: '*', error: `Invalid bundle: ${errors.join('; ')}` }];
  expect(await importInto(bundle)).toMatchObject({ sources: { failed }, skills: { failed }, automations: { failed } });
  expect(readdirSync(to)).toEqual([]);
});

const automation = (id: string, event = 'LabelAdd'): AutomationBundleEntry => ({
  id,
  event,
  matcher: { actions: [prompt] },
});

test('a replaced automation moves to its new event and loses its history', async () => {
  write(to, 'automations.json', {
    automations: { FlagChange: [{ id: 'a', actions: [prompt] }], LabelAdd: [{ id: 'b', mine: 1, actions: [prompt] }] },
    settings: { maxAutomationDepth: 2 },
  });
  write(to, 'automations-history.jsonl', '{"id":"a","ok":true}\n\nno json\n{"id":"b"}\n');
  write(to, 'automations-retry-queue.jsonl', '{"matcherId":"a"}\n{"id":"a"}\n');
  expect((await importInto(bundleOf({ automations: [automation('a')] }))).automations.skipped).toEqual(['a']);
  const { automations } = await importInto(bundleOf({ automations: [automation('a')] }), 'overwrite');
  expect(automations.warnings).toEqual(['Cleared history/retry entries for 1 overwritten automation(s)']);
  expect(readAutomations(to)).toEqual({
    automations: {
      LabelAdd: [
        { id: 'b', mine: 1, actions: [prompt] },
        { id: 'a', actions: [prompt] },
      ],
    },
    settings: { maxAutomationDepth: 2 },
    version: 2,
  });
  expect(read(to, 'automations-history.jsonl')).toBe('no json\n{"id":"b"}\n');
  expect(read(to, 'automations-retry-queue.jsonl')).toBe('{"id":"a"}\n');
});

test('an automation that is saved during an import survives', async () => {
  const saving = withConfigMutex(to, async () => {
    await new Promise((resolve) => setTimeout(resolve, 20));
    write(to, 'automations.json', { automations: { LabelAdd: [{ id: 'mine', actions: [prompt] }] } });
  });
  await Promise.all([saving, importInto(bundleOf({ automations: [automation('theirs')] }))]);
  expect(readAutomations(to).automations.LabelAdd.map(({ id }: { id: string }) => id)).toEqual(['mine', 'theirs']);
});

test('an automation that is still on its way to the disk survives an import', async () => {
  write(to, 'automations.json', { automations: {} });
  const automations = { LabelAdd: [{ id: 'mine', actions: [prompt] }] };
  const saving = untilWritten(() =>
    changeAutomationsFile(to, (stored) => Boolean(Object.assign(stored, { automations }))),
  );
  await Promise.all([saving, untilWritten(() => importInto(bundleOf({ automations: [automation('theirs')] })))]);
  expect(readAutomations(to).automations.LabelAdd.map(({ id }: { id: string }) => id)).toEqual(['mine', 'theirs']);
});

test('an unreadable automations file is only replaced on request, and kept beside the new one', async () => {
  write(to, 'automations.json', '{"automations": ');
  const bundle = bundleOf({ automations: [automation('a')] });
  const [failure] = (await importInto(bundle)).automations.failed;
  expect(failure!.error).toMatch(/^Cannot read existing automations\.json: /);
  expect(read(to, 'automations.json')).toBe('{"automations": ');
  expect((await importInto(bundle, 'overwrite')).automations.imported).toEqual(['a']);
  const copy = readdirSync(to).find((name) => name.includes('unreadable'));
  expect(read(to, copy!)).toBe('{"automations": ');
});

test('an empty list of automations touches no file', async () => {
  await importInto(bundleOf({ automations: [], sources: [] }));
  expect([existsSync(join(to, 'automations.json')), existsSync(join(to, 'sources'))]).toEqual([false, true]);
});

test.each([
  [{ mcp: { authType: 'none', env: {} } }, undefined, { mcp: { authType: 'none', env: {} } }],
  [{ api: { authType: 'oauth', googleOAuthClientSecret: 's' } }, 'needs_auth', { api: { authType: 'oauth' } }],
  [
    { api: { authType: 'oauth', oauth: { clientId: 'i', clientSecret: 's' } } },
    'needs_auth',
    { api: { authType: 'oauth', oauth: { clientId: 'i' } } },
  ],
  [{ mcp: { env: { A: '1' } }, connectionError: 'x', lastTestedAt: 1 }, undefined, { mcp: {} }],
])('the source %j is stripped', (config, connectionStatus, rest) => {
  const expected = { isAuthenticated: false, ...(connectionStatus && { connectionStatus }), ...rest };
  expect(sanitizeSourceConfig({ ...config, connectionStatus: 'connected' }).config).toEqual(expected);
});
