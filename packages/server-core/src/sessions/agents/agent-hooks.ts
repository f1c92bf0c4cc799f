import type { RecoveryMessage } from '@velto/shared/agent/backend/types';
import type { CoreBackendConfig } from '@velto/shared/agent/backend/factory';
import { CONVERSATION_CLEARED } from '@velto/shared/agent/backend/notices';
import type { SessionEngine } from '../engine.ts';
import { resizeImageForAgent } from './resize-image.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';

type Hooks = Pick<
  CoreBackendConfig,
  | 'onSdkSessionIdUpdate'
  | 'onSdkSessionIdCleared'
  | 'onBranchForkInvalidated'
  | 'getRecoveryMessages'
  | 'getBranchFallbackMessages'
  | 'getBranchSeedMessages'
  | 'markBranchSeedApplied'
  | 'getTransferredSessionSummary'
  | 'markTransferredSessionSummaryApplied'
  | 'onImageResize'
>;

/** What was said before the running turn, without what was written between tool calls or has been cleared. */
function conversation({ messages, turn }: ManagedSession): RecoveryMessage[] {
  const cleared = messages.findLastIndex(({ role, content }) => role === 'info' && content === CONVERSATION_CLEARED);
  const earlier = messages.slice(cleared + 1).filter(({ id, isQueued }) => !isQueued && id !== turn?.send.messageId);
  return earlier.flatMap(({ role, content, isIntermediate }) =>
    (role === 'user' || role === 'assistant') && !isIntermediate ? [{ type: role, content }] : [],
  );
}

function forgetFork(session: ManagedSession): void {
  session.branchFromSdkSessionId = undefined;
  session.branchFromSdkCwd = undefined;
  session.branchFromSdkTurnId = undefined;
}

/** What a backend asks and reports while it opens or resumes its own conversation. */
export function backendHooks({ history }: Pick<SessionEngine, 'history'>, session: ManagedSession): Hooks {
  const { id } = session;
  const saveNow = () => {
    history.persist(session);
    void history.flush(id);
  };
  const needsSeed = () => session.branchContextStrategy === 'seeded-fresh-session' && !session.branchSeedApplied;
  return {
    // Saved at once: after a crash the next message must find the same conversation.
    onSdkSessionIdUpdate(sdkSessionId) {
      const parent = session.branchFromSdkSessionId;
      session.sdkSessionId = sdkSessionId;
      if (parent) {
        const what = `Branch fork established for ${id}: child=${sdkSessionId}`;
        sessionLogger().info(`${what}, retiring parent fork metadata (parent=${parent})`);
        forgetFork(session);
      } else {
        sessionLogger().info(`SDK session ID captured for ${id}: ${sdkSessionId}`);
      }
      saveNow();
    },
    onSdkSessionIdCleared() {
      session.sdkSessionId = undefined;
      saveNow();
    },
    onBranchForkInvalidated() {
      session.sdkSessionId = undefined;
      forgetFork(session);
      sessionLogger().info(`Branch fork invalidated for ${id}: cleared all fork metadata`);
      saveNow();
    },
    getRecoveryMessages: () => conversation(session),
    getBranchFallbackMessages: () => conversation(session),
    getBranchSeedMessages: () => (needsSeed() ? conversation(session) : []),
    markBranchSeedApplied() {
      if (!needsSeed()) return;
      session.branchSeedApplied = true;
      sessionLogger().info('Branch seed context applied', { sessionId: id, strategy: session.branchContextStrategy });
    },
    getTransferredSessionSummary: () =>
      session.transferredSessionSummaryApplied ? null : session.transferredSessionSummary,
    markTransferredSessionSummaryApplied() {
      session.transferredSessionSummaryApplied = true;
      history.persist(session);
    },
    onImageResize: (filePath, maxSizeBytes) => resizeImageForAgent(session, filePath, maxSizeBytes),
  };
}
