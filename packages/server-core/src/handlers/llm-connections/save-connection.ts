/*
 * Changes, deletes and picks defaults among LLM connections that are already stored. The work runs
 * inside orFailure, and a slug that the store doesn't know gives a failure result instead of a
 * throw. When the global default is changed, deleted or replaced, the session manager
 * reinitializes its auth before the call succeeds. The workspace default is kept in the
 * workspace's own config and takes no such step.
 */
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
import { say, tellFailure } from '@velto/shared/i18n/say';
import { getModelRefreshService } from '../../models/index.ts';
import { getWorkspaceOrThrow, orFailure } from '../../domain/index.ts';
import type { LlmConnectionsDeps } from './deps.ts';

/** Changes the given fields. A connection that another window has deleted doesn't come back. */
export function saveConnection(
  { slug, ...fields }: LlmConnectionChange,
  { sessionManager, platform: { logger } }: LlmConnectionsDeps,
): Promise<ConnectionActionResult> {
  return orFailure(logger, 'Failed to save LLM connection', async () => {
    if (!getLlmConnection(slug)) return tellFailure(say('engine.connection.gone'));
    if (!updateLlmConnection(slug, fields)) return tellFailure('Failed to update connection');
    logger.info(`LLM connection saved: ${slug}`);
    // Not awaited, so the answer doesn't wait for running sessions. It needs its own catch because
    // orFailure can't see a promise that nobody awaits, and the rejection would go unhandled.
    sessionManager
      .refreshConnectionRuntime(slug)
      .catch((error: unknown) => logger.warn(`Detached runtime push failed for ${slug}: ${messageOf(error)}`));
    // The fields are stored by now, so a rejection here reports a failure although the change
    // stays.
    if (getDefaultLlmConnection() === slug) await sessionManager.reinitializeAuth();
    return { success: true };
  });
}

export function removeConnection(
  slug: string,
  { sessionManager, platform: { logger } }: LlmConnectionsDeps,
): Promise<ConnectionActionResult> {
  // Has to be read before the deletion. Afterwards the slug names no connection, and the
  // comparison could miss that the default has gone.
  const wasDefault = getDefaultLlmConnection() === slug;
  return orFailure(logger, 'Failed to delete LLM connection', async () => {
    if (!deleteLlmConnection(slug)) return tellFailure(say('engine.connection.gone'));
    // Comes after the store has confirmed the deletion, so a refused one leaves the model
    // refreshing as it was.
    getModelRefreshService().stopConnection(slug);
    logger.info(`LLM connection deleted: ${slug}`);
    if (wasDefault) await sessionManager.reinitializeAuth();
    return { success: true };
  });
}

export function makeDefaultConnection(
  slug: string,
  { sessionManager, platform: { logger } }: LlmConnectionsDeps,
): Promise<ConnectionActionResult> {
  return orFailure(logger, 'Failed to set default LLM connection', async () => {
    if (!setDefaultLlmConnection(slug)) return tellFailure(say('engine.connection.gone'));
    await sessionManager.reinitializeAuth();
    return { success: true };
  });
}

/**
 * A null, undefined or empty slug removes the workspace's own choice. Any other slug has to name a
 * stored connection, or nothing is written.
 */
export function setWorkspaceDefault(
  workspaceId: string,
  slug: string | null | undefined,
  { platform: { logger } }: LlmConnectionsDeps,
): Promise<ConnectionActionResult> {
  return orFailure(logger, 'Failed to set workspace default LLM connection', () => {
    const { rootPath } = getWorkspaceOrThrow(workspaceId);
    if (slug && !getLlmConnection(slug)) return tellFailure(say('engine.connection.gone'));
    const config = loadWorkspaceConfig(rootPath);
    if (!config) return tellFailure('Failed to load workspace config');
    // Takes the old choice out of the other defaults, so that clearing leaves no key behind. With
    // { defaultLlmConnection: 'a', x: 1 }, a null slug saves { x: 1 } and 'b' saves { x: 1,
    // defaultLlmConnection: 'b' }.
    const { defaultLlmConnection: _previous, ...defaults } = config.defaults ?? {};
    saveWorkspaceConfig(rootPath, {
      ...config,
      defaults: slug ? { ...defaults, defaultLlmConnection: slug } : defaults,
    });
    logger.info(`Workspace ${workspaceId} default LLM connection set to: ${slug ?? 'none'}`);
    return { success: true };
  });
}
