/**
 * The secret of a user's own OAuth client is typed into the source's `config.json` and moves from there into the
 * credential store. Its field stays behind, blank, which says that the stored one is meant.
 */
import { getCredentialManager } from '../../credentials/manager.ts';
import type { FolderSourceConfig, LoadedSource } from '../types.ts';
import { slotOf } from './slots.ts';
import { readSecret, writeSecret } from './source-secrets.ts';

type Source = Pick<LoadedSource, 'config' | 'workspaceId'>;

const slot = (source: Source) => slotOf(source, 'source_client');

export function plainClientSecret({ provider, api }: FolderSourceConfig): string | undefined {
  const secrets = [api?.oauth?.clientSecret, api?.googleOAuthClientSecret];
  if (provider === 'google') secrets.reverse();
  return secrets.find((secret) => secret && typeof secret === 'string');
}

/** Only fields that are there are set. */
function withSecret(config: FolderSourceConfig, secret: string): FolderSourceConfig {
  if (!config.api) return config;
  const api = { ...config.api };
  if (api.googleOAuthClientSecret !== undefined) api.googleOAuthClientSecret = secret;
  if (api.oauth?.clientSecret !== undefined) api.oauth = { ...api.oauth, clientSecret: secret };
  return { ...config, api };
}

export const withoutClientSecret = (config: FolderSourceConfig): FolderSourceConfig =>
  plainClientSecret(config) ? withSecret(config, '') : config;

export function storeClientSecret(source: Source): void {
  const value = plainClientSecret(source.config);
  if (value && getCredentialManager().getSync(slot(source))?.value !== value)
    writeSecret(source, slot(source), { value });
}

/** For talking to the provider; never to be saved or shown. */
export function configWithClientSecret(source: Source): FolderSourceConfig {
  const stored = readSecret(source, slot(source));
  const secret = plainClientSecret(source.config) ?? (stored === 'foreign' ? undefined : stored?.value);
  return secret ? withSecret(source.config, secret) : source.config;
}
