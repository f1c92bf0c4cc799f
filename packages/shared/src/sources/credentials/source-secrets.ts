import { getCredentialManager } from '../../credentials/manager.ts';
import { serverOf } from '../../credentials/server-of.ts';
import type { CredentialId, StoredCredential } from '../../credentials/types.ts';
import type { FolderSourceConfig, LoadedSource } from '../types.ts';

type Source = Pick<LoadedSource, 'config'>;

/** All that a source's secrets are sent to; none for a local server, which we start with them. */
function serversOf({ mcp, api }: FolderSourceConfig): string[] {
  const renewal = api?.renewEndpoint?.path;
  const addresses = [mcp?.url, api?.baseUrl, api?.oauth?.tokenUrl, renewal?.startsWith('http') ? renewal : undefined];
  return addresses.filter((address) => address !== undefined).map(serverOf);
}

export const writeSecret = ({ config }: Source, id: CredentialId, credential: StoredCredential): void =>
  getCredentialManager().setSync(id, { ...credential, servers: serversOf(config) });

export const readSecret = ({ config }: Source, id: CredentialId): StoredCredential | 'foreign' | null =>
  getCredentialManager().getFor(serversOf(config), id);
