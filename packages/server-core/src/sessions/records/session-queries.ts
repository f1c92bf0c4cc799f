/*
 * Answers two questions from the live session objects, which it only reads: which are processing,
 * and which folders a workspace's chats use. Both take an iterable, walk it once and return a
 * fresh array.
 */
import type { ActiveSessionInfo } from '@velto/shared/protocol/sessions';
import type { ManagedSession } from '../types.ts';

/** The sessions that work right now. */
export function activeSessionsInfo(sessions: Iterable<ManagedSession>): ActiveSessionInfo[] {
  // A session that was asked to stop stays listed while isProcessing holds, but shows as idle.
  return [...sessions]
    .filter(({ isProcessing }) => isProcessing)
    .map(({ id, workspace, name, stopRequested, triggeredBy, lastMessageAt }) => ({
      sessionId: id,
      workspaceId: workspace.id,
      workspaceName: workspace.name,
      title: name || undefined,
      status: stopRequested ? 'idle' : 'processing',
      triggeredBy: triggeredBy && {
        automationName: triggeredBy.automationName || 'Unknown',
        timestamp: triggeredBy.timestamp ?? 0,
        ...(triggeredBy.depth === undefined ? {} : { depth: triggeredBy.depth }),
      },
      createdAt: lastMessageAt,
    }));
}

/** Where the chats of a workspace work: any folder that their users have chosen. */
export function workingFoldersOf(sessions: Iterable<ManagedSession>, workspaceId: string): string[] {
  // The set drops repeats and keeps the order in which folders first turn up.
  const folders = new Set<string>();
  for (const { workspace, workingDirectory } of sessions) {
    if (workingDirectory && workspace.id === workspaceId) folders.add(workingDirectory);
  }
  return [...folders];
}
