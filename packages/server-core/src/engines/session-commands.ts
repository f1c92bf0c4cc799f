import type { AnnotationV1 } from '@velto/core/index';
import type { ThinkingLevel } from '@velto/shared/config/models/thinking';
import type { KanbanColumn, ShareOptions, SystemPromptPreset } from '@velto/shared/protocol/sessions';
import type { SessionFields } from '@velto/shared/sessions/types';
import {
  addAnnotation,
  changeAnnotations,
  removeAnnotation,
  updateAnnotation,
  updateMessageContent,
} from '../sessions/records/annotations.ts';
import { type ImportMode } from '../sessions/lifecycle/imports.ts';
import type { Engines } from './create-engines.ts';
import type { ManagedSession } from '../sessions/types.ts';

/**
 * The half of the `SessionManager` that is about a session as a record: its properties, marks, shares and whether it
 * was read.
 */
export abstract class SessionCommands {
  protected abstract readonly engine: Engines;

  /** Runs the change for a known session; answers nothing for any other. */
  protected withSession<T>(sessionId: string, use: (session: ManagedSession) => T): T | undefined {
    const session = this.engine.sessions.get(sessionId);
    return session && use(session);
  }

  // What sessions are.

  async setSessionField<Field extends keyof SessionFields>(
    sessionId: string,
    field: Field,
    value: SessionFields[Field] | undefined,
  ): Promise<void> {
    await this.withSession(sessionId, (session) => this.engine.properties.set(session, field, value));
  }
  flagSession = (sessionId: string) => this.setSessionField(sessionId, 'isFlagged', true);
  unflagSession = (sessionId: string) => this.setSessionField(sessionId, 'isFlagged', false);
  archiveSession = (sessionId: string) => this.setSessionField(sessionId, 'isArchived', true);
  unarchiveSession = (sessionId: string) => this.setSessionField(sessionId, 'isArchived', false);
  setSessionStatus = (sessionId: string, status: string) => this.setSessionField(sessionId, 'sessionStatus', status);
  setSessionLabels = (sessionId: string, labels: string[]) => this.setSessionField(sessionId, 'labels', labels);
  setSessionProjectId = (sessionId: string, projectId: string | null) =>
    this.setSessionField(sessionId, 'projectId', projectId ?? undefined);
  setSessionFolderId = (sessionId: string, folderId: string | null) =>
    this.setSessionField(sessionId, 'folderId', folderId ?? undefined);
  setKanbanColumn = (sessionId: string, column: KanbanColumn | null) =>
    this.setSessionField(sessionId, 'kanbanColumn', column ?? undefined);
  setTaskNodeCount = (sessionId: string, count: number) => this.setSessionField(sessionId, 'taskNodeCount', count);
  async renameSession(sessionId: string, name: string): Promise<void> {
    await this.withSession(sessionId, (session) => this.engine.titles.rename(session, name));
  }
  refreshTitle = (sessionId: string) => this.engine.titles.refresh(sessionId);
  async labelSessionByRules(sessionId: string, message: string): Promise<void> {
    await this.withSession(sessionId, (session) => this.engine.properties.labelByRules(session, message));
  }

  /** A preset isn't stored, so whoever goes on with a session after a restart names it again. */
  setSessionPromptPreset(sessionId: string, preset: SystemPromptPreset): void {
    this.withSession(sessionId, (session) => (session.systemPromptPreset = preset));
  }

  async setSessionSources(sessionId: string, slugs: string[]): Promise<void> {
    const change = this.withSession(sessionId, (session) => this.engine.sources.set(session, slugs));
    if (!change) throw new Error(`Session not found: ${sessionId}`);
    await change;
  }
  async setSessionConnection(sessionId: string, slug: string): Promise<void> {
    const change = this.withSession(sessionId, (session) => this.engine.properties.setConnection(session, slug));
    if (!change) throw new Error(`Session ${sessionId} not found`);
    await change;
  }
  async updateSessionModel(
    sessionId: string,
    _workspaceId: string,
    model: string | null,
    connection?: string | null,
  ): Promise<void> {
    await this.withSession(sessionId, (session) => this.engine.properties.setModel(session, model, connection));
  }
  async setSessionThinkingLevel(sessionId: string, level: ThinkingLevel): Promise<void> {
    await this.withSession(sessionId, (session) => this.engine.properties.setThinkingLevel(session, level));
  }
  async updateWorkingDirectory(sessionId: string, path: string): Promise<void> {
    await this.withSession(sessionId, (session) => this.engine.properties.updateWorkingDirectory(session, path));
  }

  /** The preview window saves an edited message. */
  updateMessageContent = (sessionId: string, messageId: string, content: string): Promise<void> =>
    updateMessageContent(this.engine, sessionId, messageId, content);
  addMessageAnnotation(sessionId: string, messageId: string, annotation: AnnotationV1): Promise<void> {
    return changeAnnotations(this.engine, sessionId, messageId, 'add', (message) =>
      addAnnotation(message, sessionId, annotation),
    );
  }
  updateMessageAnnotation(
    sessionId: string,
    messageId: string,
    annotationId: string,
    patch: Partial<AnnotationV1>,
  ): Promise<void> {
    return changeAnnotations(this.engine, sessionId, messageId, 'update', (message) =>
      updateAnnotation(message, sessionId, annotationId, patch),
    );
  }
  removeMessageAnnotation(sessionId: string, messageId: string, annotationId: string): Promise<void> {
    return changeAnnotations(this.engine, sessionId, messageId, 'remove', (message) =>
      removeAnnotation(message, annotationId),
    );
  }

  // Sessions that leave and arrive.

  shareToViewer = (sessionId: string, options?: ShareOptions) => this.engine.sharing.share(sessionId, options);
  shareChainToViewer = (sessionIds: string[], options?: ShareOptions) =>
    this.engine.sharing.shareChain(sessionIds, options);
  updateShare = (sessionId: string, options?: ShareOptions) => this.engine.sharing.update(sessionId, options);
  revokeShare = (sessionId: string) => this.engine.sharing.revoke(sessionId);

  exportSession = (sessionId: string, workspaceId: string) => this.engine.exports.bundle(sessionId, workspaceId);
  exportRemoteSessionTransfer = (sessionId: string, workspaceId: string) =>
    this.engine.exports.summary(sessionId, workspaceId);
  importSession = (workspaceId: string, bundle: unknown, mode: ImportMode) =>
    this.engine.imports.bundle(workspaceId, bundle, mode);
  importRemoteSessionTransfer = (workspaceId: string, payload: unknown) =>
    this.engine.imports.summary(workspaceId, payload);

  // What the user has seen.

  setActiveViewingSession = (sessionId: string | undefined, workspaceId: string, clientId: string) =>
    this.engine.readState.setActiveViewing(sessionId, workspaceId, clientId);
  clearActiveViewingSession = (clientId: string) => this.engine.readState.forgetClient(clientId);
  onClientDisconnected = (clientId: string) => this.clearActiveViewingSession(clientId);
  async markSessionRead(sessionId: string): Promise<void> {
    await this.withSession(sessionId, (session) => this.engine.readState.markRead(session));
  }
  async markSessionUnread(sessionId: string): Promise<void> {
    await this.withSession(sessionId, (session) => this.engine.readState.markUnread(session));
  }
  markAllSessionsRead = (workspaceId: string) => this.engine.readState.markAllRead(workspaceId);
  getUnreadSummary = () => this.engine.readState.getSummary();
  listUnreadSessions = () => this.engine.readState.list();
  refreshBadge = () => this.engine.readState.refreshBadge();
}
