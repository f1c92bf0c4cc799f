import {
  deleteLlmConnection,
  getDefaultLlmConnection,
  getLlmConnection,
  setDefaultLlmConnection,
  updateLlmConnection,
} from '@velto/shared/config/llm/llm-connection-store';
import type { ConnectionActionResult, LlmConnectionChange } from '@velto/shared/protocol/llm-connections';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@velto/shared/workspaces/config';
import { messageOf } from '@velto/shared/utils/message-of';
import { say } from '@velto/shared/i18n/say';
import { tell } from '@velto/shared/i18n/tell';
import { reasonOf } from '@velto/shared/i18n/engine-error';
import { getModelRefreshService } from '../../models/index.ts';
import { getWorkspaceOrThrow } from '../../domain/index.ts';
import type { LlmConnectionsDeps } from './deps.ts';

const failure = (error: unknown): ConnectionActionResult => tell({ success: false, error: reasonOf(error) });

/** Changes the given fields. A connection that another window has deleted doesn't come back. */
export async function saveConnection(
  { slug, ...fields }: LlmConnectionChange,
  { sessionManager, platform: { logger } }: LlmConnectionsDeps,
): Promise<ConnectionActionResult> {
  try {
    if (!getLlmConnection(slug)) return failure(say('engine.connection.gone'));
    if (!updateLlmConnection(slug, fields)) return failure('Failed to update connection');
    logger.info(`LLM connection saved: ${slug}`);
    sessionManager
      .refreshConnectionRuntime(slug)
      .catch((error: unknown) => logger.warn(`Detached runtime push failed for ${slug}: ${messageOf(error)}`));
    if (getDefaultLlmConnection() === slug) await sessionManager.reinitializeAuth();
    return { success: true };
  } catch (error) {
    logger.error('Failed to save LLM connection:', messageOf(error));
    return failure(error);
  }
}

export async function removeConnection(
  slug: string,
  { sessionManager, platform: { logger } }: LlmConnectionsDeps,
): Promise<ConnectionActionResult> {
  const wasDefault = getDefaultLlmConnection() === slug;
  try {
    if (!deleteLlmConnection(slug)) return failure(say('engine.connection.gone'));
    getModelRefreshService().stopConnection(slug);
    logger.info(`LLM connection deleted: ${slug}`);
    if (wasDefault) await sessionManager.reinitializeAuth();
    return { success: true };
  } catch (error) {
    logger.error('Failed to delete LLM connection:', messageOf(error));
    return failure(error);
  }
}

export async function makeDefaultConnection(
  slug: string,
  { sessionManager, platform: { logger } }: LlmConnectionsDeps,
): Promise<ConnectionActionResult> {
  try {
    if (!setDefaultLlmConnection(slug)) return failure(say('engine.connection.gone'));
    await sessionManager.reinitializeAuth();
    return { success: true };
  } catch (error) {
    logger.error('Failed to set default LLM connection:', messageOf(error));
    return failure(error);
  }
}

export function setWorkspaceDefault(
  workspaceId: string,
  slug: string | null | undefined,
  { platform: { logger } }: LlmConnectionsDeps,
): ConnectionActionResult {
  try {
    const { rootPath } = getWorkspaceOrThrow(workspaceId);
    if (slug && !getLlmConnection(slug)) return failure(say('engine.connection.gone'));
    const config = loadWorkspaceConfig(rootPath);
    if (!config) return failure('Failed to load workspace config');
    const { defaultLlmConnection: _previous, ...defaults } = config.defaults ?? {};
    saveWorkspaceConfig(rootPath, {
      ...config,
      defaults: slug ? { ...defaults, defaultLlmConnection: slug } : defaults,
    });
    logger.info(`Workspace ${workspaceId} default LLM connection set to: ${slug ?? 'none'}`);
    return { success: true };
  } catch (error) {
    logger.error('Failed to set workspace default LLM connection:', messageOf(error));
    return failure(error);
  }
}
