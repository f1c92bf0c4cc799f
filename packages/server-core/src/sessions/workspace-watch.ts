import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { onSessionMetadataSaved } from '@velto/shared/sessions/storage';
import type { SessionFields } from '@velto/shared/sessions/types';
import type { SessionEngine } from './engine.ts';
import { sessionLogger } from './runtime-hooks.ts';
import type { ManagedSession } from './types.ts';

type Changes = Partial<SessionFields>;

/** Follows what other windows, programs and the user change in the files of the workspaces. */
export class WorkspaceWatch {
  readonly #engine: SessionEngine;
  readonly #stopListening: () => void;

  constructor(engine: SessionEngine) {
    this.#engine = engine;
    this.#stopListening = onSessionMetadataSaved((root, sessionId, changes) => {
      const session = engine.sessions.get(sessionId);
      if (session?.workspace.rootPath === root) this.applyOutsideChanges(session, changes);
    });
  }

  /** Starts to watch a workspace; does nothing when it is watched already. */
  setup(_rootPath: string, _workspaceId: string): void {}

  dispose(): void {
    this.#stopListening();
  }

  /** Tells the workspace's watcher of our own change, which file systems may report late or not at all. */
  sessionFileChanged(session: ManagedSession): void {
    this.notifyFileChange(session.workspace.rootPath, `sessions/${session.id}/session.jsonl`);
  }

  notifyFileChange(_rootPath: string, _relativePath: string): void {}

  /** Takes over what someone else changed in a session's file; the next save would otherwise undo it. */
  applyOutsideChanges(session: ManagedSession, changes: Changes): void {
    const { events, modes, readState } = this.#engine;
    const { permissionMode, ...fields } = changes;
    const wasUnread = session.hasUnread;
    Object.assign(session, fields);
    if (permissionMode) modes.set(session, permissionMode);
    if ('labels' in changes) events.emit(session, 'labels_changed', { labels: changes.labels ?? [] });
    if ('isFlagged' in changes) {
      events.emit(session, changes.isFlagged ? 'session_flagged' : 'session_unflagged', {});
    }
    if ('sessionStatus' in changes) {
      events.emit(session, 'session_status_changed', { sessionStatus: changes.sessionStatus ?? '' });
    }
    if ('name' in changes) events.emit(session, 'name_changed', { name: changes.name });
    if ('projectId' in changes) events.emit(session, 'project_id_changed', { projectId: changes.projectId ?? null });
    if ('folderId' in changes) events.emit(session, 'folder_id_changed', { folderId: changes.folderId ?? null });
    if (wasUnread !== session.hasUnread || 'isArchived' in changes) readState.announce();
    sessionLogger().info(`Session ${session.id} was changed from outside: ${Object.keys(changes).join(', ')}`);
  }

  broadcastLlmConnectionsChanged(): void {
    this.#engine.events.push(RPC_CHANNELS.llmConnections.CHANGED, null);
  }
}
