import { receiversOf } from '@velto/session-tools-core/source-helpers';
import { getCredentialManager } from '../../credentials/manager.ts';
import type { CredentialId, StoredCredential } from '../../credentials/types.ts';
import { serverOf } from '../../utils/network/server-of.ts';
import type { FolderSourceConfig, LoadedSource } from '../types.ts';

type Source = Pick<LoadedSource, 'config'>;

const serversOf = (config: FolderSourceConfig): string[] => receiversOf(config).map(serverOf);

export const saveSecret = ({ config }: Source, id: CredentialId, credential: StoredCredential): Promise<void> =>
  getCredentialManager().set(id, { ...credential, servers: serversOf(config) });

/** For one that moves out of a file, which may be written without it only then. */
export const writeSecret = ({ config }: Source, id: CredentialId, credential: StoredCredential): void =>
  getCredentialManager().setSync(id, { ...credential, servers: serversOf(config) });

export const readSecret = ({ config }: Source, id: CredentialId): StoredCredential | 'foreign' | null =>
  getCredentialManager().getFor(serversOf(config), id);
