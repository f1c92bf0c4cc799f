import type { RecoveryMessage } from '@velto/shared/agent/backend/types';
import type { CoreBackendConfig } from '@velto/shared/agent/backend/factory';
import { dropStaleAnchors } from '../records/anchors.ts';
import { isCommand, sinceCleared, spokenMessages, textWithFiles } from '../records/message-records.ts';
import type { SessionRecords } from '../records/records.ts';
import { copyForAgent, resizeImageForAgent } from './readable-copies.ts';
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
  | 'hasMissedPart'
  | 'getTransferredSessionSummary'
  | 'markTransferredSessionSummaryApplied'
  | 'onImageResize'
  | 'onFileRead'
>;

/** What was said before the running turn and has not been cleared; all of it, or from one message on. */
function conversation({ messages, turn }: ManagedSession, firstId?: string): RecoveryMessage[] {
  const known = sinceCleared(messages);
  const first = known.findIndex(({ id }) => id === firstId);
  const earlier = known.slice(Math.max(first, 0));
  const told = earlier.filter(({ id, isQueued }) => !isQueued && id !== turn?.send.messageId);
  return spokenMessages(told.map((message) => ({ ...message, content: textWithFiles(message) })));
}

function forgetFork(session: ManagedSession): void {
  session.branchFromSdkSessionId = undefined;
  session.branchFromSdkCwd = undefined;
  session.branchFromSdkTurnId = undefined;
}

/** What a backend asks and reports while it opens or resumes its own conversation. */
export function backendHooks({ history }: SessionRecords, session: ManagedSession): Hooks {
  const { id } = session;
  const needsSeed = () =>
    session.branchSeedFromMessageId !== undefined ||
    (session.branchContextStrategy === 'seeded-fresh-session' && !session.branchSeedApplied);
  // Ahead of a command it would make that mere words, so it waits for the next message.
  const mayTell = () => !isCommand(session.turn?.send.message ?? '');
  return {
    // Saved at once: after a crash the next message must find the same conversation.
    onSdkSessionIdUpdate(sdkSessionId) {
      const parent = session.branchFromSdkSessionId;
      if (!parent && sdkSessionId !== session.sdkSessionId) dropStaleAnchors(session);
      session.sdkSessionId = sdkSessionId;
      if (parent) {
        const what = `Branch fork established for ${id}: child=${sdkSessionId}`;
        sessionLogger().info(`${what}, retiring parent fork metadata (parent=${parent})`);
        forgetFork(session);
      } else {
        sessionLogger().info(`SDK session ID captured for ${id}: ${sdkSessionId}`);
      }
      history.persistAtOnce(session);
    },
    onSdkSessionIdCleared() {
      session.sdkSessionId = undefined;
      if (!mayTell()) session.branchSeedFromMessageId = session.messages[0]?.id;
      history.persistAtOnce(session);
    },
    onBranchForkInvalidated() {
      session.sdkSessionId = undefined;
      forgetFork(session);
      sessionLogger().info(`Branch fork invalidated for ${id}: cleared all fork metadata`);
      history.persistAtOnce(session);
    },
    getRecoveryMessages: () => (mayTell() ? conversation(session) : []),
    getBranchFallbackMessages: () => conversation(session),
    getBranchSeedMessages: () =>
      needsSeed() && mayTell() ? conversation(session, session.branchSeedFromMessageId) : [],
    hasMissedPart: () => session.branchFromMessageId === undefined,
    markBranchSeedApplied() {
      if (!needsSeed()) return;
      session.branchSeedApplied = true;
      session.branchSeedFromMessageId = undefined;
      history.persist(session);
      sessionLogger().info('Branch seed context applied', { sessionId: id, strategy: session.branchContextStrategy });
    },
    getTransferredSessionSummary: () =>
      session.transferredSessionSummaryApplied || !mayTell() ? null : session.transferredSessionSummary,
    markTransferredSessionSummaryApplied() {
      session.transferredSessionSummaryApplied = true;
      history.persist(session);
    },
    onImageResize: (filePath, maxSizeBytes) => resizeImageForAgent(session, filePath, maxSizeBytes),
    onFileRead: (filePath, readsItself) => copyForAgent(session, filePath, readsItself),
  };
}
