import type { CredentialId, SourceCredentialType } from '../../credentials/types.ts';
import { isOAuthSource, type FolderSourceConfig, type LoadedSource } from '../types.ts';

type Source = Pick<LoadedSource, 'config' | 'workspaceId'>;

export function slotOf({ config, workspaceId }: Source, type: SourceCredentialType): CredentialId {
  return { type, workspaceId, sourceId: config.slug };
}

/** Where the secret with which a source signs in is kept. */
export const credentialIdOf = (source: Source): CredentialId => slotOf(source, credentialTypeOf(source.config));

function credentialTypeOf(config: FolderSourceConfig): SourceCredentialType {
  if (config.type === 'mcp') return config.mcp?.authType === 'bearer' ? 'source_bearer' : 'source_oauth';
  if (config.type !== 'api' || isOAuthSource({ config })) return 'source_oauth';
  if (config.api?.authType === 'bearer') return 'source_bearer';
  return config.api?.authType === 'basic' ? 'source_basic' : 'source_apikey';
}
