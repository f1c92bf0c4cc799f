import { loadConfigDefaults } from '../config/defaults.ts';
import type { AgentHostCallbacks, BackendConfig } from './backend/types.ts';
import { cleanupModeState, initializeModeState, modeManager } from '../permissions/mode-manager.ts';
import {
  cleanupSessionScopedTools,
  clearPlanFileState,
  registerSessionScopedToolCallbacks,
  unregisterSessionScopedToolCallbacks,
  type SessionScopedToolCallbacks,
} from './session-callback-registry.ts';

type OwnTools = Pick<SessionScopedToolCallbacks, 'queryFn' | 'spawnSessionFn'>;

/**
 * Makes the agent known under its session's id, where the session's tools and the mode's listeners look for it. The
 * callbacks are read when they are needed, since the host sets them later. Returns what undoes it.
 */
export function registerSession(
  id: string,
  { session, isHeadless }: BackendConfig,
  host: AgentHostCallbacks,
  ownTools: OwnTools,
): () => void {
  const log = (message: string) => host.onDebug?.(`[Agent] ${message}`);
  const initialMode = session?.permissionMode ?? loadConfigDefaults().workspaceDefaults.permissionMode;
  initializeModeState(id, initialMode, {
    onStateChange: ({ permissionMode }) => host.onPermissionModeChange?.(permissionMode),
  });
  registerSessionScopedToolCallbacks(id, {
    onPlanSubmitted(planPath) {
      log(`onPlanSubmitted received: ${planPath}`);
      return host.onPlanSubmitted?.(planPath);
    },
    onAuthRequest(request) {
      log(`onAuthRequest received: ${request.sourceSlug} (type: ${request.type})`);
      return host.onAuthRequest?.(request);
    },
    onQuestionAsked(request) {
      log(`onQuestionAsked received: ${request.question.slice(0, 60)}`);
      return host.onQuestionAsked?.(request);
    },
    ...ownTools,
  });
  return () => {
    clearPlanFileState(id);
    unregisterSessionScopedToolCallbacks(id);
    cleanupSessionScopedTools(id);
    // The mode outlives the agents of a session; only that of a short-lived one goes with it.
    if (isHeadless) cleanupModeState(id);
    else modeManager.unregisterCallbacks(id);
  };
}
