import { getLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import type { LlmConnection } from '@velto/shared/config/llm/llm-connections';
import type { ThinkingLevel } from '@velto/shared/config/models/thinking';
import { withoutDeletedLabels } from '@velto/shared/labels/operations';
import { invalidateContextFileCache } from '@velto/shared/prompts/context-files';
import type { KanbanColumn, SessionEventFields, SessionEventType } from '@velto/shared/protocol/sessions';
import type { SessionFields } from '@velto/shared/sessions/types';
import { invalidateSkillsCache } from '@velto/shared/skills/storage';
import { loadWorkspaceConfig } from '@velto/shared/workspaces/config';
import { isValidWorkingDirectory, withHome } from '../../domain/path-validation.ts';
import type { SessionEngine } from '../engine.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';
import { findOwnModel, workspaceModel } from './new-session-fields.ts';
import { findRuleLabels } from './rule-labels.ts';

type Engine = Pick<SessionEngine, 'events' | 'history' | 'agents' | 'readState' | 'watch'>;

/** Changes of what a session is, rather than what it says. */
export class SessionProperties {
  readonly #engine: Engine;

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  /** Settles when the change is on disk, so that a window that reads the session again sees it. */
  async #change<Type extends SessionEventType>(
    session: ManagedSession,
    changes: Partial<SessionFields>,
    type: Type,
    fields: SessionEventFields[Type],
  ): Promise<void> {
    Object.assign(session, changes);
    this.#engine.events.emit(session, type, fields);
    await this.#engine.history.save(session, changes);
    this.#engine.watch.sessionFileChanged(session);
  }

  setFlagged(session: ManagedSession, isFlagged: boolean): Promise<void> {
    return this.#change(session, { isFlagged }, isFlagged ? 'session_flagged' : 'session_unflagged', {});
  }

  async setArchived(session: ManagedSession, isArchived: boolean): Promise<void> {
    const archivedAt = isArchived ? Date.now() : undefined;
    const event = isArchived ? 'session_archived' : 'session_unarchived';
    await this.#change(session, { isArchived, archivedAt }, event, {});
    this.#engine.readState.announce();
  }

  setStatus(session: ManagedSession, sessionStatus: string): Promise<void> {
    return this.#change(session, { sessionStatus }, 'session_status_changed', { sessionStatus });
  }

  setLabels(session: ManagedSession, entries: string[]): Promise<void> {
    const labels = withoutDeletedLabels(session.workspace.rootPath, entries);
    return this.#change(session, { labels }, 'labels_changed', { labels });
  }

  /** Adds the labels whose automatic rules fit a message of the user; none is ever taken off. */
  async labelByRules(session: ManagedSession, message: string): Promise<void> {
    const own = new Set(session.labels);
    const labels = new Set([...own, ...findRuleLabels(session.workspace.rootPath, message)]);
    if (labels.size > own.size) await this.setLabels(session, [...labels]);
  }

  setProject(session: ManagedSession, projectId: string | null): Promise<void> {
    return this.#change(session, { projectId: projectId ?? undefined }, 'project_id_changed', { projectId });
  }

  setFolder(session: ManagedSession, folderId: string | null): Promise<void> {
    return this.#change(session, { folderId: folderId ?? undefined }, 'folder_id_changed', { folderId });
  }

  setKanbanColumn(session: ManagedSession, column: KanbanColumn | null): Promise<void> {
    const kanbanColumn = column ?? undefined;
    return this.#change(session, { kanbanColumn }, 'session_metadata_changed', { changes: { kanbanColumn } });
  }

  setTaskNodeCount(session: ManagedSession, taskNodeCount: number): Promise<void> {
    return this.#change(session, { taskNodeCount }, 'session_metadata_changed', { changes: { taskNodeCount } });
  }

  setSources(session: ManagedSession, enabledSourceSlugs: string[]): Promise<void> {
    return this.#change(session, { enabledSourceSlugs }, 'sources_changed', { enabledSourceSlugs });
  }

  async setConnection(session: ManagedSession, connectionSlug: string): Promise<void> {
    this.#engine.history.ensureLoaded(session);
    if (session.messages.length > 0) throw new Error('Cannot change connection after session has started');
    if (!getLlmConnection(connectionSlug)) throw new Error(`LLM connection "${connectionSlug}" not found`);
    session.llmConnection = connectionSlug;
    const supportsBranching = this.#engine.agents.supportsBranching(session);
    const changes = { llmConnection: connectionSlug };
    await this.#change(session, changes, 'connection_changed', { connectionSlug, supportsBranching });
  }

  /**
   * A chat that began on the default connection stays with the one that answered. Otherwise a new default would send
   * its conversation to another provider.
   */
  keepConnection(session: ManagedSession, connectionSlug: string): void {
    const { llmConnection: removed } = session;
    const connection = getLlmConnection(connectionSlug);
    if ((removed && getLlmConnection(removed)) || !connection) return;
    session.llmConnection = connectionSlug;
    this.tellConnection(session, connectionSlug);
    if (removed) this.#fitModel(session, connection);
    this.#engine.history.persist(session);
  }

  /** Until it was answered, a chat goes along with a new default connection, which may not serve its model. */
  followDefault(session: ManagedSession): void {
    const { connection } = this.#engine.agents.resolveContext(session);
    if (session.llmConnection || !connection || session.usualConnection === connection.slug) return;
    session.usualConnection = connection.slug;
    this.#fitModel(session, connection);
    this.#engine.history.persist(session);
  }

  #fitModel(session: ManagedSession, connection: LlmConnection): void {
    const { model } = session;
    session.model = model && findOwnModel(connection, model);
    if (session.model === model) return;
    this.#engine.events.emit(session, 'session_model_changed', { model: session.model ?? null });
  }

  tellConnection(session: ManagedSession, connectionSlug: string): void {
    const supportsBranching = this.#engine.agents.supportsBranching(session);
    this.#engine.events.emit(session, 'connection_changed', { connectionSlug, supportsBranching });
  }

  /** Without a model of its own a chat gets what a new one would: the workspace's, else its connection's. */
  async setModel(session: ManagedSession, chosen: string | null, connectionSlug?: string | null): Promise<void> {
    const llmConnection =
      connectionSlug && !session.connectionLocked && getLlmConnection(connectionSlug)
        ? connectionSlug
        : session.llmConnection;
    const defaults = loadWorkspaceConfig(session.workspace.rootPath)?.defaults ?? {};
    const model = chosen ?? workspaceModel(defaults, llmConnection);
    const isMoved = llmConnection !== session.llmConnection;
    const saved = this.#change(session, { model, llmConnection }, 'session_model_changed', { model: model ?? null });
    if (isMoved && llmConnection) this.tellConnection(session, llmConnection);
    session.agent?.setModel(this.#engine.agents.resolveContext(session).resolvedModel);
    await saved;
  }

  setThinkingLevel(session: ManagedSession, thinkingLevel: ThinkingLevel): Promise<void> {
    session.agent?.setThinkingLevel(thinkingLevel);
    const changes = { thinkingLevel };
    return this.#change(session, changes, 'session_metadata_changed', { changes });
  }

  async updateWorkingDirectory(session: ManagedSession, path: string): Promise<void> {
    const workingDirectory = withHome(path);
    const check = isValidWorkingDirectory(workingDirectory);
    if (!check.valid) {
      sessionLogger().warn(`Working directory of session ${session.id} was refused: ${check.reason}`);
      return this.#engine.events.emit(session, 'working_directory_error', { error: check.reason });
    }
    this.#engine.history.ensureLoaded(session);
    session.workingDirectory = workingDirectory;
    invalidateContextFileCache(workingDirectory);
    invalidateSkillsCache();
    // Once a conversation has begun, the backend's own record of it stays where it is.
    if (!session.messages.length && !session.sdkSessionId) {
      session.sdkCwd = workingDirectory;
      session.agent?.updateSdkCwd?.(workingDirectory);
    }
    session.agent?.updateWorkingDirectory(workingDirectory);
    this.#engine.events.emit(session, 'working_directory_changed', { workingDirectory });
    await this.#engine.history.save(session);
  }

  /** Shows the session as busy while a long operation runs on it. */
  async duringOperation<T>(session: ManagedSession, run: () => Promise<T>): Promise<T> {
    session.isAsyncOperationOngoing = true;
    this.#engine.events.emit(session, 'async_operation', { isOngoing: true });
    try {
      return await run();
    } finally {
      session.isAsyncOperationOngoing = false;
      this.#engine.events.emit(session, 'async_operation', { isOngoing: false });
    }
  }
}
