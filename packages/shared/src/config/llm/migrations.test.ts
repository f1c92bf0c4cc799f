/*
 * Runs the start-up migrations against a real configuration file in a fresh folder and checks what
 * they leave behind. Most cases write an old file with `writeOld`, run the three migrations in
 * order through `start`, and then read the result through the connection store, the workspace
 * configuration or the raw text. A few call `migrateConnections` or `migrateLlmConnection`
 * directly on a record in memory. Several cases run a migration twice, because a later start must
 * neither rewrite a current file nor undo what the user chose in between.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { lockFile } from '@velto/test-kit/lock-file';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { getCredentialManager } from '../../credentials/manager.ts';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '../../workspaces/config.ts';
import {
  addLlmConnection,
  getDefaultLlmConnection,
  getLlmConnections,
  updateLlmConnection,
} from './llm-connection-store.ts';
import { connectionModelId, registerPiModelResolver } from './llm-connections.ts';
import type { LegacyConfig } from './legacy-types.ts';
import { migrateLlmConnection } from './migrate-providers.ts';
import {
  migrateConnections,
  migrateLegacyCredentials,
  migrateLegacyLlmConnectionsConfig,
  migrateOrphanedDefaultConnections,
} from './migrations.ts';
import { ANTHROPIC_MODELS, DEFAULT_MODEL, type ModelDefinition } from '../models.ts';
import { CONFIG_FILE } from '../paths.ts';
import { addWorkspace } from '../workspaces.ts';

let folder: string;
// Each test gets its own folder, so no configuration file or copy from one test is seen by the
// next.
beforeEach(() => {
  folder = freshConfigFolder();
});
// The resolver is shared by the whole module, and both `start` and one of the tests replace it.
// Going back to an empty one keeps model lists from leaking into the next test.
afterEach(() => registerPiModelResolver(() => []));

const catalogueIds = ANTHROPIC_MODELS.map((model) => model.id);
/**
 * `config` is spread last, so a case can replace the two workspace fields. The file is written
 * directly, not through the store, so that old and broken forms reach the disk unchanged.
 */
const writeOld = (config: object) =>
  writeFileSync(CONFIG_FILE, JSON.stringify({ workspaces: [], activeWorkspaceId: null, ...config }));
/**
 * Gives the raw text, so that a test can tell an untouched file from one saved again with equal
 * content.
 */
const read = () => readFileSync(CONFIG_FILE, 'utf8');

/**
 * The order matters: the second migration loads the file that the first has saved, and it can only
 * judge the default connection and the workspaces by a list that exists.
 */
async function start() {
  migrateLegacyLlmConnectionsConfig();
  migrateOrphanedDefaultConnections();
  await migrateLegacyCredentials();
}

/**
 * The smallest connection that the cases build on. `fields` comes last and can override the rest;
 * tests that name the slug `c` mean this one.
 */
const old = (fields: object) => ({ slug: 'c', name: 'C', authType: 'api_key', createdAt: 1, ...fields });

/** What the file held, and what of its first connection must hold afterwards. */
const FILES: [form: string, config: object, connection: object | undefined][] = [
  [
    'a Claude sign-in',
    { authType: 'oauth_token' },
    { slug: 'claude-max', providerType: 'anthropic', authType: 'oauth', defaultModel: DEFAULT_MODEL },
  ],
  ['a chosen model', { authType: 'oauth_token', model: 'claude-sonnet-5' }, { defaultModel: 'claude-sonnet-5' }],
  ['a retired model', { authType: 'api_key', customModel: 'claude-opus-4-6' }, { defaultModel: 'claude-opus-4-8' }],
  [
    'an own server',
    { authType: 'api_key', anthropicBaseUrl: 'https://own.example', customModel: 'mine' },
    { providerType: 'pi_compat', baseUrl: 'https://own.example', defaultModel: 'mine', models: [] },
  ],
  ['a ChatGPT sign-in', { authType: 'codex_oauth' }, { slug: 'codex', defaultModel: 'pi/gpt-5.6-sol' }],
  ['nothing', {}, undefined],
  [
    'an OpenAI connection',
    { llmConnections: [old({ providerType: 'openai', authType: 'oauth', models: ['o1'], codexPath: '/c' })] },
    { providerType: 'pi', piAuthProvider: 'openai-codex', name: 'ChatGPT Plus (via Pi)' },
  ],
  [
    'a Copilot connection',
    { llmConnections: [old({ providerType: 'copilot', authType: 'oauth' })] },
    { piAuthProvider: 'github-copilot', modelSelectionMode: 'automaticallySyncedFromProvider' },
  ],
  [
    "a Copilot account's own models",
    {
      llmConnections: [
        old({
          providerType: 'pi',
          piAuthProvider: 'github-copilot',
          authType: 'oauth',
          modelSelectionMode: 'automaticallySyncedFromProvider',
          models: ['gpt-6-sol', 'new-here'],
          defaultModel: 'new-here',
        }),
      ],
    },
    { models: ['gpt-6-sol', 'new-here'], defaultModel: 'new-here' },
  ],
  [
    'a Bedrock connection',
    { llmConnections: [old({ providerType: 'bedrock', authType: 'environment', defaultModel: 'claude-opus-4-6' })] },
    { providerType: 'pi', piAuthProvider: 'amazon-bedrock', defaultModel: 'pi/us.anthropic.claude-opus-4-8' },
  ],
  [
    'a synced Bedrock connection',
    { llmConnections: [old({ providerType: 'pi', piAuthProvider: 'amazon-bedrock', authType: 'iam_credentials' })] },
    { modelSelectionMode: 'automaticallySyncedFromProvider' },
  ],
  [
    'a Vertex connection',
    { llmConnections: [old({ providerType: 'vertex', authType: 'service_account_file' })] },
    { providerType: 'pi', piAuthProvider: 'google-vertex', authType: 'service_account_file' },
  ],
  [
    'a compatible endpoint',
    { llmConnections: [old({ providerType: 'anthropic_compat', baseUrl: 'https://x.example', models: ['m'] })] },
    { providerType: 'pi_compat', customEndpoint: { api: 'anthropic-messages' }, defaultModel: 'm' },
  ],
  [
    'a product prefix',
    { llmConnections: [old({ providerType: 'pi', piAuthProvider: 'groq', name: 'Velto Backend ( Groq )' })] },
    { name: 'Groq' },
  ],
  [
    'an old copy of the built-in models',
    { llmConnections: [old({ providerType: 'anthropic', models: catalogueIds.slice(2) })] },
    { models: ANTHROPIC_MODELS },
  ],
  [
    'a choice of models',
    { llmConnections: [old({ providerType: 'anthropic', models: ['claude-haiku-4-5-20251001', 'claude-sonnet-5'] })] },
    { models: ['claude-haiku-4-5-20251001', 'claude-sonnet-5'], defaultModel: 'claude-haiku-4-5-20251001' },
  ],
  [
    'both Sonnet 4.5 and 4.6',
    {
      llmConnections: [old({ providerType: 'anthropic', models: ['claude-sonnet-4-5-20250929', 'claude-sonnet-4-6'] })],
    },
    { models: ['claude-sonnet-4-6'], defaultModel: 'claude-sonnet-4-6' },
  ],
  [
    'three picked models, one of them gone',
    {
      llmConnections: [
        old({
          providerType: 'pi',
          piAuthProvider: 'openai',
          modelSelectionMode: 'userDefined3Tier',
          models: ['gpt-5.5', 'gone', 'pi/gpt-5-mini'],
        }),
      ],
    },
    { models: ['pi/gpt-5.5', 'pi/gpt-5-mini'], defaultModel: 'pi/gpt-5.5' },
  ],
];

describe('a file with', () => {
  // Each row is started twice. The first start must reach the expected form at once, and the
  // second must leave the file alone.
  test.each(FILES)(
    '%s reaches the current form in one start; the next start writes nothing',
    async (_form, config, connection) => {
      writeOld(config);
      await start();
      // Only the first connection is compared; each row has one at most.
      const [first] = getLlmConnections();
      // `toMatchObject` checks just the fields that the row names, so generated ones such as the
      // creation time need no value there.
      if (connection) expect(first).toMatchObject(connection);
      else expect(first).toBeUndefined();
      // None of the rows sets a default connection, so this also checks that one is chosen: the
      // slug of the only connection, or null for the row without any.
      expect(getDefaultLlmConnection()).toBe(first?.slug ?? null);
      const text = read();
      // Current connections have an `authType` of their own. In JSON indented by two spaces such
      // an object closes four spaces deep, and the pattern accepts a closing brace at none or two
      // only, so it does not object to them.
      expect(text).not.toMatch(/"(authType|model|customModel|anthropicBaseUrl|modelDefaults|codexPath)": .*\n( {2})?}/);
      // The extra newline is a marker. Saving the same settings again would drop it, so the exact
      // comparison below catches a needless write that comparing the parsed content would miss.
      writeFileSync(CONFIG_FILE, `${text}\n`);
      await start();
      expect(read()).toBe(`${text}\n`);
    },
  );
});

// The first two rows are not arrays, and therefore Vitest passes each row whole. If all rows were
// arrays it would spread them, and the test would get the first entry instead of the list.
test.each([
  'x',
  {},
  [null, { name: 'no slug' }],
  [old({ providerType: 'anthropic', models: 'all' })],
  [old({ providerType: 'anthropic', models: [null, 5, {}, { id: 'claude-sonnet-4-5-20250929', name: 4.5 }] })],
  [old({ providerType: 'pi', piAuthProvider: 7, defaultModel: 5, baseUrl: 5, customEndpoint: 'x' })],
])('a slip in the list of connections keeps nobody from starting, and is kept: %j', async (llmConnections) => {
  // Keeps warnings about the broken entries out of the test output.
  vi.spyOn(console, 'warn').mockReturnValue();
  writeOld({ llmConnections });
  // Taken before the start, as the text that the copy must hold later.
  const text = read();
  await start();
  // Adding a connection makes the store write the file, which is where the broken content could be
  // lost.
  addLlmConnection({ slug: 'new', name: 'New', providerType: 'anthropic', authType: 'api_key' });
  // The new connection has to come last, whatever became of the entries before it.
  expect(getLlmConnections().at(-1)?.slug).toBe('new');
  // The name of the copy ends in a varying part, so it is found by its beginning. Its text must
  // equal the old file exactly, broken entries included.
  const copy = readdirSync(folder).find((name) => name.startsWith('config.json.unreadable-'))!;
  expect(readFileSync(join(folder, copy), 'utf8')).toBe(text);
});

test('an Opus that a provider does not list falls back to the one before', () => {
  // Only the id matters to this test; the other fields are there to satisfy the type.
  const definition = (id: string): ModelDefinition => ({
    id,
    name: id,
    shortName: id,
    description: '',
    provider: 'pi',
    contextWindow: 1,
  });
  // The provider lists 4.7 alone. The stored 4.8 first becomes a native Bedrock id, is not in this
  // list, and so has to give way to 4.7.
  registerPiModelResolver(() => [definition('pi/us.anthropic.claude-opus-4-7')]);
  const connection = old({ providerType: 'pi', piAuthProvider: 'amazon-bedrock', defaultModel: 'claude-opus-4-8' });
  // Old records do not fit the current types, hence the cast. Nothing is written to disk here.
  const config = { workspaces: [], activeWorkspaceId: null, llmConnections: [connection] } as unknown as LegacyConfig;
  expect(migrateConnections(config)).toBe(true);
  expect(config.llmConnections![0]!.defaultModel).toBe('pi/us.anthropic.claude-opus-4-7');
  // A second call must report no change; otherwise 4.7 and 4.8 would replace each other at each
  // start.
  expect(migrateConnections(config)).toBe(false);
});

test('a retired entry becomes the current model once', () => {
  // Two retired Opus models, one as text and one as an object, and an id that is not a known
  // model. The object borrows the other fields of a current entry.
  const models = ['claude-opus-4-6', { ...ANTHROPIC_MODELS[1]!, id: 'claude-opus-4-5-20251101' }, 'claude-haiku-x'];
  const connection = old({ providerType: 'anthropic', models, defaultModel: 'claude-opus-4-7' });
  const config = { workspaces: [], activeWorkspaceId: null, llmConnections: [connection] } as unknown as LegacyConfig;
  migrateConnections(config);
  const migrated = config.llmConnections![0]!;
  expect(migrated.defaultModel).toBe('claude-opus-4-8');
  // Both Opus entries turn into 4.8 and are merged into one, while the unknown id is left in its
  // place.
  expect(migrated.models!.map(connectionModelId)).toEqual(['claude-opus-4-8', 'claude-haiku-x']);
  // The merged entry is the full one from the catalogue, not the bare id that the list began with.
  expect(migrated.models![0]).toEqual(ANTHROPIC_MODELS[1]);
});

test('workspaces lose retired models and connections that are gone', async () => {
  writeOld({ llmConnections: [old({ providerType: 'anthropic' })], defaultLlmConnection: 'gone' });
  // Each row holds the model and connection before the start, then those expected after it. The
  // first loses a connection that does not exist; the second keeps `c` and changes only its model.
  const cases = [
    ['claude-sonnet-4-5-20250929', 'gone', 'claude-sonnet-4-6', undefined],
    ['claude-opus-4-7', 'c', 'claude-opus-4-8', 'c'],
  ] as const;
  const paths = cases.map(([model, defaultLlmConnection], index) => {
    const { rootPath } = addWorkspace({ name: `w${index}`, rootPath: join(folder, 'workspaces', `w${index}`) });
    saveWorkspaceConfig(rootPath, { ...loadWorkspaceConfig(rootPath)!, defaults: { model, defaultLlmConnection } });
    return rootPath;
  });
  // A workspace whose file is locked must not stop the others from being migrated. Its folder `0`
  // sorts before `w0` and `w1`, so in order of name the failure would come first.
  const locked = addWorkspace({ name: 'locked', rootPath: join(folder, 'workspaces', '0') }).rootPath;
  saveWorkspaceConfig(locked, { ...loadWorkspaceConfig(locked)!, defaults: { model: 'claude-opus-4-6' } });
  lockFile(join(locked, 'config.json'));
  // The locked file is expected to cause an error message.
  vi.spyOn(console, 'error').mockReturnValue();
  await start();
  const migrated = paths.map((path) => loadWorkspaceConfig(path)?.defaults);
  expect(migrated.map((defaults) => [defaults?.model, defaults?.defaultLlmConnection])).toEqual(
    cases.map(([, , model, connection]) => [model, connection]),
  );
  // The application's default pointed to `gone` as well and must now be the one connection that
  // exists.
  expect(getDefaultLlmConnection()).toBe('c');
});

test('old secrets move to their connections, unless these have their own', async () => {
  const manager = getCredentialManager();
  // There is no connection slug in this sign-in and no connection that holds its tokens, so the
  // owner has to be worked out from the sign-in itself.
  await manager.setClaudeOAuthCredentials({ accessToken: 'a', refreshToken: 'r', source: 'cli' });
  await manager.setApiKey('old-key');
  // This connection has a key already, so the old key must neither replace it nor be deleted.
  await manager.setLlmApiKey('anthropic-api', 'own-key');
  await migrateLegacyCredentials();
  expect(await manager.getLlmOAuth('claude-max')).toMatchObject({ accessToken: 'a', refreshToken: 'r' });
  // The shared record goes once its tokens are stored with the connection.
  expect(await manager.getClaudeOAuthCredentials()).toBeNull();
  expect(await manager.getLlmApiKey('anthropic-api')).toBe('own-key');
  expect(await manager.getApiKey()).toBe('old-key');
});

// The first two rows differ only in the type: the same URL leaves an Anthropic record as it is but
// makes an OpenAI record a compatible endpoint.
test.each([
  ['anthropic', 'api_key', 'https://x.example', 'anthropic', 'api_key'],
  ['openai', 'api_key', 'https://x.example', 'pi_compat', 'api_key_with_endpoint'],
  ['openai', 'oauth', undefined, 'pi', 'oauth'],
])('the oldest record %s, %s, %s is a %s connection', (type, authType, baseUrl, providerType, newAuthType) => {
  const migrated = migrateLlmConnection({ slug: 'o', name: 'O', createdAt: 1, type, authType, baseUrl });
  expect(migrated).toMatchObject({ type, providerType, authType: newAuthType });
});

// A server of the user's own decides which models it has, so even ids that are retired elsewhere
// must stay. `mine` stands for a name that no catalogue knows.
test.each(['claude-opus-4-7', 'claude-opus-4-6', 'claude-sonnet-4-5-20250929', 'mine'])(
  'a custom endpoint and its workspaces keep the model %s',
  async (model) => {
    // Used both as input and as expectation, so the list and the default must come through
    // unchanged.
    const chosen = { models: [model], defaultModel: model };
    const endpoint = old({ providerType: 'anthropic', baseUrl: 'https://own.example', ...chosen });
    writeOld({ llmConnections: [endpoint], defaultLlmConnection: 'c' });
    const { rootPath } = addWorkspace({ name: 'w', rootPath: join(folder, 'workspaces', 'w') });
    // The workspace names a model but no connection; the endpoint is the default connection, and
    // the workspace's model has to be kept as well.
    saveWorkspaceConfig(rootPath, { ...loadWorkspaceConfig(rootPath)!, defaults: { model } });
    await start();
    expect(getLlmConnections()[0]).toMatchObject(chosen);
    expect(loadWorkspaceConfig(rootPath)?.defaults?.model).toBe(model);
  },
);

// Older models are moved once. The first start replaces the model, and the user then picks it
// again for both the connection and the workspace.
test.each(['claude-opus-4-7', 'claude-sonnet-4-5-20250929'])('who goes back to %s stays there', async (model) => {
  writeOld({ llmConnections: [old({ providerType: 'anthropic', models: [model], defaultModel: model })] });
  const { rootPath } = addWorkspace({ name: 'w', rootPath: join(folder, 'workspaces', 'w') });
  await start();
  // Without this check the test would also pass if the first start had moved nothing.
  expect(getLlmConnections()[0]?.defaultModel).not.toBe(model);
  updateLlmConnection('c', { models: [model], defaultModel: model });
  saveWorkspaceConfig(rootPath, { ...loadWorkspaceConfig(rootPath)!, defaults: { model } });
  // The first start stored `olderModelsMoved`, so this one has to respect the choice.
  await start();
  expect(getLlmConnections()[0]?.defaultModel).toBe(model);
  expect(loadWorkspaceConfig(rootPath)?.defaults?.model).toBe(model);
});
