/*
 * Checks that a client secret typed into a source's `config.json` leaves the file when the source
 * is loaded, yet still reaches the sign-in. `writeByHand` sets up that state by writing the file
 * directly, past the storage functions, and returns a reader for its raw text. One test follows
 * the secret through a rename to `prepareOAuth`; the other makes the credential store fail.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { getCredentialManager } from '../../credentials/manager.ts';
import { getSourceCredentialManager } from '../credential-manager.ts';
import { addSource, freshWorkspace } from '../source-fixture.ts';
import { loadSourceOrThrow, renameSource } from '../storage.ts';

const SECRET = 'planted-client-secret';
const baseUrl = 'https://api.example.com/';
const oauth = { authorizationUrl: `${baseUrl}auth`, tokenUrl: `${baseUrl}token`, clientId: 'id', clientSecret: SECRET };
const google = { googleService: 'drive', googleOAuthClientId: 'id', googleOAuthClientSecret: SECRET };

afterEach(() => void vi.restoreAllMocks());

function writeByHand(provider: string, client: object) {
  const root = freshWorkspace();
  const { config, folderPath } = addSource(root, { provider, api: { baseUrl, authType: 'oauth' } });
  const file = join(folderPath, 'config.json');
  writeFileSync(file, JSON.stringify({ ...config, api: { ...config.api, ...client } }));
  return { root, fileText: () => readFileSync(file, 'utf8') };
}

it.each([
  ['google', google],
  ['custom', { oauth }],
])('moves the secret of a %s client out of the file, and still signs in with it', async (provider, client) => {
  const { root, fileText } = writeByHand(provider, client);
  // The left operand runs first, so the file is read after loading has rewritten it.
  expect(JSON.stringify(loadSourceOrThrow(root, 'tracker')) + fileText()).not.toContain(SECRET);
  renameSource(root, 'tracker', 'Other');
  const flow = await getSourceCredentialManager().prepareOAuth(loadSourceOrThrow(root, 'tracker'), { callbackPort: 1 });
  expect(flow.clientSecret).toBe(SECRET);
});

it('neither shows nor loses a secret that the store does not take', () => {
  const { root, fileText } = writeByHand('custom', { oauth });
  vi.spyOn(getCredentialManager(), 'setSync').mockImplementation(() => {
    throw new Error('Disk full');
  });
  expect(JSON.stringify(loadSourceOrThrow(root, 'tracker'))).not.toContain(SECRET);
  // Loading gets by without the store, but a rename passes the error on, so the file keeps the one
  // copy of the secret.
  expect(() => renameSource(root, 'tracker', 'Other')).toThrow('Disk full');
  expect(fileText()).toContain(SECRET);
});
