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

interface RegisteredAgent extends AgentHostCallbacks {
  queryLlm: SessionScopedToolCallbacks['queryFn'] & {};
  preExecuteSpawnSession: SessionScopedToolCallbacks['spawnSessionFn'] & {};
}

/**
 * Makes the agent known under its session's id, where the session's tools and the mode's listeners look for it. The
 * callbacks are read when they are needed, since the host sets them later. Returns what undoes it.
 */
export function registerSession(id: string, { session, isHeadless }: BackendConfig, host: RegisteredAgent): () => void {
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
    queryFn: (request) => host.queryLlm(request),
    spawnSessionFn: (input) => host.preExecuteSpawnSession(input),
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
