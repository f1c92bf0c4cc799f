/*
 * Checks how a session's settings become a connection, a model and a backend configuration, and
 * how the programs that agents need are found on disk. The tests that look up a connection by its
 * slug put it into the store first, which is set up anew before each test; the others hand over
 * plain objects. The program tests share one temporary folder tree, so a file placed by one of
 * them is still there for the next.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterAll, beforeEach, describe, expect, it } from 'vitest';
import { ensureStoredConfig } from '../../config/first-run.ts';
import { addLlmConnection, setDefaultLlmConnection } from '../../config/llm/llm-connection-store.ts';
import type { LlmConnection } from '../../config/llm/llm-connections.ts';
import { DEFAULT_MODEL } from '../../config/models.ts';
import { createBackendFromConnection, createConfigFromConnection } from './create-backend.ts';
import { resolveBackendContext, resolveModelForProvider } from './factory.ts';
import { resolveBackendRuntimePaths, resolveClaudeBinaryPath, nativeBinaryName } from './runtime-paths.ts';

const add = (slug: string, fields: Partial<LlmConnection> = {}) =>
  addLlmConnection({ slug, name: slug, providerType: 'anthropic', authType: 'api_key', ...fields } as LlmConnection);

beforeEach(() => {
  freshConfigFolder();
  ensureStoredConfig();
});

it('runs a session on its own connection, else on the next default that exists', () => {
  const slugOf = (session: string, workspace?: string) =>
    resolveBackendContext({ sessionConnectionSlug: session, workspaceDefaultConnectionSlug: workspace }).connection
      ?.slug;
  // Has to come before the first `add`: with nothing stored and no default set, the context falls
  // back to no connection, Anthropic and its default model.
  expect(resolveBackendContext({})).toMatchObject({
    connection: null,
    provider: 'anthropic',
    resolvedModel: DEFAULT_MODEL,
  });
  for (const slug of ['own', 'workspace', 'application']) add(slug);
  setDefaultLlmConnection('application');
  expect(slugOf('own', 'workspace')).toBe('own');
  // Nothing is stored as 'deleted', so the lookup finds no connection and the search moves on to
  // the next slug.
  expect(slugOf('deleted', 'workspace')).toBe('workspace');
  expect(slugOf('deleted', 'deleted')).toBe('application');
});

/**
 * The default is not among the offered models. For 'unlisted' neither the asked model nor 'third'
 * can be used, so the first offered one is taken.
 */
const two = { models: ['first', 'second'], defaultModel: 'third' };
// Without a connection, a retired Claude id becomes its successor. For pi an exact offer wins,
// else the same model under another region's prefix: us.anthropic.b is served as eu.anthropic.b.
// Cursor drops a Claude id that its connection doesn't list and takes its default, 'auto'.
it.each([
  ['anthropic', 'claude-opus-4-6', null, 'claude-opus-4-8'],
  ['anthropic', null, null, DEFAULT_MODEL],
  ['pi', 'unlisted', two, 'first'],
  ['pi', 'second', two, 'second'],
  ['pi', 'pi/us.anthropic.b', { models: ['pi/eu.anthropic.a', 'pi/eu.anthropic.b'] }, 'pi/eu.anthropic.b'],
  ['pi', 'pi/us.anthropic.b', { models: ['pi/global.anthropic.b', 'pi/us.anthropic.b'] }, 'pi/us.anthropic.b'],
  ['pi', 'claude-sonnet-5', { models: ['gpt-6-sol', 'claude-sonnet-5'] }, 'claude-sonnet-5'],
  ['pi', null, null, ''],
  ['cursor', 'claude-opus-4-8', { defaultModel: 'auto' }, 'auto'],
] as const)('%s asked for %s', (provider, managed, connection, expected) => {
  const offered = connection as Pick<LlmConnection, 'defaultModel' | 'models'> | null;
  expect(resolveModelForProvider(provider, managed, offered)).toBe(expected);
});

describe('programs that agents need', () => {
  const root = mkdtempSync(join(tmpdir(), 'velto-paths-'));
  afterAll(() => rmSync(root, { recursive: true }));
  const place = (...segments: string[]) => {
    const path = join(root, ...segments);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, '');
    return path;
  };

  it('are taken from the folders above only while the application is not installed', () => {
    // Lies two folders above apps/desktop, so it is found from there in development, not once
    // packaged, and again when the root itself is the application's folder.
    const binary = place('node_modules', '@anthropic-ai', 'claude-agent-sdk-binary', nativeBinaryName());
    const appRootPath = join(root, 'apps', 'desktop');
    expect(resolveClaudeBinaryPath({ appRootPath, isPackaged: false })).toBe(binary);
    expect(resolveClaudeBinaryPath({ appRootPath, isPackaged: true })).toBeUndefined();
    expect(resolveClaudeBinaryPath({ appRootPath: root, isPackaged: true })).toBe(binary);
  });

  it('fall back to our own executable for scripts', () => {
    const host = { appRootPath: join(root, 'installed'), isPackaged: true };
    expect(resolveBackendRuntimePaths(host)).toMatchObject({ nodeRuntimePath: process.execPath });
    expect(resolveBackendRuntimePaths({ ...host, nodeRuntimePath: '/node' })).toMatchObject({
      bundledRuntimePath: '/node',
    });
  });

  it('are missed with a clear word', () => {
    add('claude');
    // Needs `isPackaged`: the binary from the first test still lies in the root above, and a
    // search through the parent folders would find it instead of throwing.
    const build = () =>
      createBackendFromConnection('claude', { workspace: {} } as never, {
        appRootPath: join(root, 'empty'),
        isPackaged: true,
      });
    expect(build).toThrow('Claude Agent SDK native binary not found');
  });
});

it('a custom endpoint is asked for the model that its user named, also a retired one', () => {
  const connection = { baseUrl: 'https://own.example', defaultModel: 'claude-opus-4-6' };
  expect(resolveModelForProvider('anthropic', undefined, connection)).toBe('claude-opus-4-6');
  const gateway = { ...connection, providerType: 'pi_compat', models: ['gpt', 'claude-opus-4-6', 'claude-sonnet-5'] };
  // Haiku is not among the gateway's models, so it gives way to the named default, which keeps its
  // retired id because the server is the user's own.
  const resolve = (model?: string) => resolveModelForProvider('pi', model, gateway as Partial<LlmConnection>);
  expect([undefined, 'claude-sonnet-5', 'claude-haiku-4-5'].map(resolve)).toEqual([
    'claude-opus-4-6',
    'claude-sonnet-5',
    'claude-opus-4-6',
  ]);
});

it.each([
  [{ providerType: 'pi_compat', type: 'anthropic' }, 'pi'],
  [{ type: 'openai-compat' }, 'pi'],
  [{}, 'anthropic'],
] as const)('a connection stored as %o is served by %s', (stored, provider) => {
  const connection = {
    slug: 'old',
    name: 'Old',
    authType: 'none',
    defaultModel: 'm',
    createdAt: 0,
    ...stored,
  } as const;
  const config = createConfigFromConnection(connection, { workspace: {} } as never);
  // The configuration is expected to keep 'none', an auth type that the resolved context leaves
  // undefined.
  expect(config).toMatchObject({ provider, authType: 'none', connectionSlug: 'old', model: 'm' });
});
