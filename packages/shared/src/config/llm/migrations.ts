/** Brings stored connections and their secrets up to the current form. The session engine runs these first. */
import {
  getCredentialManager,
  signInOwner,
  type ClaudeOAuthCredentials,
  type CredentialManager,
} from '../../credentials/manager.ts';
import type { CredentialType } from '../../credentials/types.ts';
import { debug } from '../../utils/debug.ts';
import { ensureDefaultLlmConnection, forgetWorkspaceDefaults } from './llm-connection-store.ts';
import type { LegacyConfig } from './legacy-types.ts';
import {
  backfillAllConnectionModels,
  migrateLegacyOpusToDefaultOpus,
  migrateSonnet45ToSonnet46,
  migrateWorkspaceModels,
} from './migrate-models.ts';
import {
  createFirstConnection,
  migrateCodexCopilotToPi,
  migrateLegacyProviderTypes,
  migrateModelDefaultsToConnections,
  migrateVeltoBackendConnectionNames,
  removeLegacyKeys,
} from './migrate-providers.ts';
import { installPiModelResolver } from '../models/models-pi.ts';
import { loadStoredConfig, saveConfig } from '../storage.ts';
import type { StoredConfig } from '../types.ts';

/**
 * The order matters. `removeLegacyKeys` fills `modelDefaults`, which is later copied to the
 * connections, after the backfill so that the user's choice wins. The Opus step returns after that
 * copy and after the provider rewrite, because both can bring in ids that it has not seen: an old
 * default of `claude-opus-4-6` reaches its connection only in the fifth step.
 */
const STEPS: ((config: LegacyConfig) => void)[] = [
  removeLegacyKeys,
  migrateCodexCopilotToPi,
  migrateLegacyOpusToDefaultOpus,
  backfillAllConnectionModels,
  migrateModelDefaultsToConnections,
  migrateLegacyOpusToDefaultOpus,
  migrateSonnet45ToSonnet46,
  migrateLegacyProviderTypes,
  migrateLegacyOpusToDefaultOpus,
  migrateVeltoBackendConnectionNames,
];

/** A rewritten provider type changes what the earlier steps see, so they run again until nothing moves. */
const MAX_PASSES = 5;

/** Changes the record to the current form; false when it had that already. */
export function migrateConnections(config: LegacyConfig): boolean {
  // Has to be read before `createFirstConnection` adds the list.
  const isFirst = !config.llmConnections;
  if (isFirst) createFirstConnection(config);
  // Taken after the first connection was created, so that change is not in the comparison;
  // `isFirst` reports it instead.
  const before = JSON.stringify(config);
  let last: string | undefined;
  // `last` starts undefined, so one pass is certain. If the first pass changes something and the
  // second does not, the loop ends after two.
  for (let pass = 1, now = before; pass <= MAX_PASSES && now !== last; pass++) {
    last = now;
    for (const step of STEPS) step(config);
    now = JSON.stringify(config);
  }
  // Set after the loop, so all passes see the flag as it was stored. It comes before the
  // comparison, so a record without it counts as changed and is saved once.
  config.olderModelsMoved = true;
  return isFirst || JSON.stringify(config) !== before;
}

export function migrateLegacyLlmConnectionsConfig(): void {
  // Without the library's lists, every connection that syncs with its provider would look like the user's choice.
  installPiModelResolver();
  const config = loadStoredConfig();
  if (!config) return;
  // Must be read before `migrateConnections`, which sets the flag on this same object.
  const movesOlder = !config.olderModelsMoved;
  const changed = migrateConnections(config as LegacyConfig);
  // The workspaces come before the save. If the process stops in between, the flag is not on disk
  // yet and the next start moves their older models again.
  migrateWorkspaceModels(config, movesOlder);
  if (changed) saveConfig(config);
}

export function migrateOrphanedDefaultConnections(): void {
  const config = loadStoredConfig();
  // With no connections at all this stops early; otherwise the empty set below would make every
  // workspace default look orphaned.
  if (!config?.llmConnections?.length) return;
  const changed = ensureDefaultLlmConnection(config);
  const slugs = new Set(config.llmConnections.map(({ slug }) => slug));
  // Runs even if the application's default was fine, since a workspace can refer to a removed
  // connection on its own.
  forgetWorkspaceDefaults((slug) => !slugs.has(slug), 'Failed to clean up workspace default connection references:');
  if (changed) saveConfig(config satisfies StoredConfig);
}

/** Moves the secrets from before there were connections to the connections that took their place. */
export async function migrateLegacyCredentials(): Promise<void> {
  const manager = getCredentialManager();
  await migrateSharedSignIn(manager);
  const apiKey = await manager.getApiKey();
  // A key that the connection already has wins, and the old one then stays where it is.
  if (apiKey && !(await manager.getLlmApiKey('anthropic-api'))) {
    // Stored before the old key is deleted, so a failure here leaves the old key in place.
    await manager.setLlmApiKey('anthropic-api', apiKey);
    debug('[storage] Migrated legacy Anthropic API key to llm_api_key::anthropic-api');
    await deleteLegacy('anthropic_api_key');
  }
}

async function migrateSharedSignIn(manager: CredentialManager): Promise<void> {
  const signIn = await manager.getClaudeOAuthCredentials();
  if (!signIn?.accessToken) return;
  // From the surest sign to the weakest: the owner noted in the record, then a connection with the
  // same tokens, then what the sign-in itself suggests.
  const owner = signIn.connectionSlug ?? (await findHolder(manager, signIn)) ?? signInOwner(signIn);
  if (!(await manager.getLlmOAuth(owner))) {
    const { accessToken, refreshToken, expiresAt } = signIn;
    await manager.setLlmOAuth(owner, { accessToken, refreshToken, expiresAt });
    debug(`[storage] Migrated legacy Claude OAuth to llm_oauth::${owner}`);
    await deleteLegacy('claude_oauth');
  } else if (!signIn.connectionSlug) {
    // The owner has tokens of its own, so the shared record stays and only notes its owner. The
    // next start then needs no search and writes nothing.
    await manager.setClaudeOAuthCredentials({ ...signIn, connectionSlug: owner });
  }
}

/** The connection whose own record has the tokens of a sign-in. */
async function findHolder(manager: CredentialManager, signIn: ClaudeOAuthCredentials): Promise<string | undefined> {
  for (const { connectionSlug } of await manager.list({ type: 'llm_oauth' })) {
    // A record without a slug cannot be named as owner and is passed over.
    const own = connectionSlug ? await manager.getLlmOAuth(connectionSlug) : null;
    if (own?.accessToken === signIn.accessToken) return connectionSlug;
    // The access token may have been renewed since, so an equal refresh token is enough. The check
    // for a value keeps two records without one from matching.
    if (own?.refreshToken && own.refreshToken === signIn.refreshToken) return connectionSlug;
  }
  return undefined;
}

/**
 * A failed deletion is only logged and does not stop the start. The secret is then in both places,
 * and the next start finds the connection's own record and does not copy it again.
 */
async function deleteLegacy(type: CredentialType): Promise<void> {
  try {
    await getCredentialManager().delete({ type });
    debug(`[storage] Deleted legacy ${type}::global credential`);
  } catch (error) {
    debug(`[storage] Failed to delete legacy ${type}::global:`, error);
  }
}
