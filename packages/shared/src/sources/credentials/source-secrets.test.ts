import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { saveConfig } from '../../config/storage.ts';
import { addWorkspace, removeWorkspace } from '../../config/workspaces.ts';
import { getCredentialManager } from '../../credentials/manager.ts';
import { getSourceCredentialManager } from '../credential-manager.ts';
import { addSource, freshWorkspace } from '../source-fixture.ts';
import { loadSourceConfig, markSourceAuthenticated } from '../storage.ts';
import { ADDRESS_CHANGED, type ApiSourceConfig, type FolderSourceConfig } from '../types.ts';

const credentials = getSourceCredentialManager();
const api = (fields: Partial<ApiSourceConfig>): Partial<FolderSourceConfig> => ({
  api: { baseUrl: 'https://a.example/v1', authType: 'bearer', ...fields },
});
const mcp = (url: string): Partial<FolderSourceConfig> => ({ mcp: { url, authType: 'bearer' } });
const renewAt = (path: string) => api({ renewEndpoint: { path } });

test.each([
  ['another path of an API', api({}), api({ baseUrl: 'https://a.example/v2' }), true],
  ['another API', api({}), api({ baseUrl: 'https://b.example/v1' }), false],
  ['another MCP server', mcp('https://a.example/mcp'), mcp('https://b.example/mcp'), false],
  ['a renewal within the API', api({}), renewAt('/token'), true],
  ['a renewal elsewhere', api({}), renewAt('https://b.example/token'), false],
  ['a renewal elsewhere that reads like a path', api({}), renewAt('//b.example/token'), false],
  [
    'settings of another type, once they count',
    { ...api({}), ...mcp('https://b.example') },
    mcp('https://b.example'),
    false,
  ],
])('a secret and its server: %s', async (_name, before, after, isKept) => {
  const root = freshWorkspace();
  await credentials.save(addSource(root, before), { value: 'secret' });
  markSourceAuthenticated(root, 'tracker');
  const changed = addSource(root, { ...after, isAuthenticated: true });
  expect((await credentials.load(changed))?.value).toBe(isKept ? 'secret' : undefined);
  expect(loadSourceConfig(root, 'tracker')).toMatchObject(
    isKept ? { isAuthenticated: true } : { connectionStatus: 'needs_auth', connectionError: ADDRESS_CHANGED.words },
  );
});

test('a chat that still knows the old address neither gets the new secret nor signs the source out', async () => {
  const root = freshWorkspace();
  const old = addSource(root, { ...api({}), isAuthenticated: true });
  await credentials.save(addSource(root, api({ baseUrl: 'https://b.example' })), { value: 'secret' });
  markSourceAuthenticated(root, 'tracker');
  expect(await credentials.load(old)).toBeNull();
  expect(loadSourceConfig(root, 'tracker')?.isAuthenticated).toBe(true);
});

test('a secret from before belongs to the server that it is first used with', async () => {
  const root = freshWorkspace();
  const source = addSource(root, api({}));
  getCredentialManager().setSync(credentials.getCredentialId(source), { value: 'secret' });
  expect(await credentials.load(source)).toMatchObject({ value: 'secret' });
  expect(await credentials.load(addSource(root, api({ baseUrl: 'https://b.example' })))).toBeNull();
});

test('two workspaces whose folders have one name keep accounts of their own', async () => {
  const folder = dirname(freshWorkspace());
  saveConfig({ workspaces: [], activeWorkspaceId: null });
  const [acme, globex] = ['acme', 'globex'].map((client) => {
    const { id, rootPath } = addWorkspace({ name: client, rootPath: join(folder, client, 'work') });
    return { id, source: addSource(rootPath, api({})) };
  });
  await credentials.save(acme!.source, { value: 'of acme' });
  expect(await credentials.load(globex!.source)).toBeNull();
  await credentials.save(globex!.source, { value: 'of globex' });
  await removeWorkspace(acme!.id);
  expect(await credentials.load(acme!.source)).toBeNull();
  expect(await credentials.load(globex!.source)).toMatchObject({ value: 'of globex' });
});
