import { setTimeout as wait } from 'node:timers/promises';
import {
  addLlmConnection,
  getDefaultLlmConnection,
  getLlmConnection,
  setDefaultLlmConnection,
  updateLlmConnection,
} from '@velto/shared/config/llm/llm-connection-store';
import { connectionModelId, type LlmConnection } from '@velto/shared/config/llm/llm-connections';
import { setSetupDeferred } from '@velto/shared/config/settings';
import { getCredentialManager } from '@velto/shared/credentials/manager';
import type { ConnectionActionResult, LlmConnectionSetup } from '@velto/shared/protocol/llm-connections';
import { messageOf } from '@velto/shared/utils/message-of';
import { mayReceive } from '@velto/shared/utils/network/server-of';
import { engineError, say, tellFailure } from '@velto/shared/i18n/say';
import { orFailure } from '../../domain/index.ts';
import { getModelRefreshService } from '../../models/index.ts';
import type { Logger } from '../../platform/types.ts';
import type { LlmConnectionsDeps } from './deps.ts';
import { newCredential, planSetup, type SetupPlan } from './plan-setup.ts';

/** For a list that one can do without. Behind a proxy that only agents use, its request may end in nothing. */
const LIST_PATIENCE_MS = 3000;

/** Creates a connection, changes it or signs it in again. What was done before a failure stays. */
export function setupConnection(
  setup: LlmConnectionSetup,
  { sessionManager, platform: { logger } }: LlmConnectionsDeps,
): Promise<ConnectionActionResult> {
  const { slug } = setup;
  return orFailure(logger, 'Failed to setup LLM connection', async () => {
    const stored = getLlmConnection(slug);
    if (!stored && setup.updateOnly) return await refuseMissing(slug, logger);
    const plan = planSetup(setup, {
      stored,
      hasStoredKey: stored !== null && (await getCredentialManager().hasLlmApiKeyCredential(slug)),
      hasCompatBackend: !isClaudeBehindProxy(setup, stored),
    });
    logPiPlan(plan.connection, setup, logger);
    persist(plan, logger);
    await storeSecrets(setup, plan.connection);
    if (!getDefaultLlmConnection()) setDefaultLlmConnection(slug);
    const { models, modelSelectionMode } = plan.connection;
    const hasList = Boolean(models?.length) && modelSelectionMode !== 'automaticallySyncedFromProvider';
    const refresh = refreshModels(slug, logger);
    // The built-in list may lack what the account offers, and of Cursor's models has only "auto".
    await (hasList ? Promise.race([refresh, wait(LIST_PATIENCE_MS, undefined, { ref: false })]) : refresh);
    await sessionManager.reinitializeAuth(slug);
    // A new key or sign-in alone changes no record, and other windows would go on asking for one.
    sessionManager.broadcastLlmConnectionsChanged();
    setSetupDeferred(false);
    return { success: true };
  });
}

/** The sign-in before this call has stored tokens for a connection that was deleted meanwhile. */
async function refuseMissing(slug: string, logger: Logger): Promise<ConnectionActionResult> {
  await getCredentialManager()
    .deleteLlmCredentials(slug)
    .catch(() => {});
  logger.warn(`[SETUP_LLM_CONNECTION] updateOnly rejected for missing slug: ${slug}`);
  return tellFailure(say('engine.connection.goneAtSignIn'));
}

function logPiPlan(connection: LlmConnection, setup: LlmConnectionSetup, logger: Logger): void {
  if (connection.providerType !== 'pi') return;
  const { slug, piAuthProvider, modelSelectionMode, defaultModel, models = [] } = connection;
  logger.info('Pi setup pending connection snapshot', {
    slug,
    piAuthProvider,
    modelSelectionMode,
    defaultModel,
    modelCount: models.length,
    models: models.slice(0, 5).map(connectionModelId),
    setupModelCount: setup.models?.length,
    setupDefaultModel: setup.defaultModel,
  });
}

function persist({ connection, updates, isNew }: SetupPlan, logger: Logger): void {
  const { slug } = connection;
  if (isNew) {
    if (!addLlmConnection(connection)) {
      logger.error(`Failed to persist LLM connection: ${slug} (config may be inaccessible)`);
      throw engineError('engine.setup.notSaved');
    }
    logger.info(`Created LLM connection: ${slug}`);
  } else if (Object.keys(updates).length > 0) {
    if (!updateLlmConnection(slug, updates)) {
      logger.error(`Failed to update LLM connection: ${slug}`);
      throw engineError('engine.setup.notUpdated');
    }
    logger.info(`Updated LLM connection settings: ${slug}`);
  }
}

async function storeSecrets(setup: LlmConnectionSetup, connection: LlmConnection): Promise<void> {
  const manager = getCredentialManager();
  const credential = newCredential(setup);
  if (credential && connection.authType === 'oauth') {
    // A window sends back the token of the sign-in that it just finished, whose refresh token must stay.
    const isStored = (await manager.getLlmOAuth(connection.slug))?.accessToken === credential;
    if (!isStored) await manager.setLlmOAuth(connection.slug, { accessToken: credential });
  } else if (credential) {
    await manager.setLlmApiKey(connection.slug, credential);
  }
  if (setup.iamCredentials) {
    await manager.setLlmIamCredentials(connection.slug, { ...setup.iamCredentials, region: setup.awsRegion });
  }
}

async function refreshModels(slug: string, logger: Logger): Promise<void> {
  try {
    await getModelRefreshService().refreshNow(slug);
  } catch (error) {
    logger.warn(`Model refresh after setup failed for ${slug}: ${messageOf(error)}`);
  }
}

/**
 * An Anthropic connection with another address and no model of its own offers Claude's models, so Claude serves it. One
 * that Claude serves already stays with it on the same server, whatever its models are called.
 */
function isClaudeBehindProxy(setup: LlmConnectionSetup, stored: LlmConnection | null): boolean {
  const isAnthropic = stored ? stored.providerType === 'anthropic' : setup.slug.startsWith('anthropic-api');
  const isSameServer = Boolean(stored?.baseUrl && setup.baseUrl && mayReceive([setup.baseUrl], [stored.baseUrl]));
  return isAnthropic && !setup.customEndpoint && (!setup.defaultModel || isSameServer);
}
