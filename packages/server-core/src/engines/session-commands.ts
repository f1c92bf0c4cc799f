/*
 * Passes operations on a session as a record to the parts of the engine that carry them out. Many
 * look the session up through `withSession` or `change`; others hand the bare id to a part or
 * function that deals with it. Most are arrow functions in fields, so they keep their `this` when
 * they are handed on alone. They read `engine` only when called, which matters because a subclass
 * sets its own fields after these are created.
 */
import type { AnnotationV1 } from '@velto/core/index';
import type { ThinkingLevel } from '@velto/shared/config/models/thinking';
import type { KanbanColumn, ShareOptions, SystemPromptPreset } from '@velto/shared/protocol/sessions';
import type { SessionFields } from '@velto/shared/sessions/types';
import { engineError } from '@velto/shared/i18n/say';
import {
  addAnnotation,
  changeAnnotations,
  removeAnnotation,
  updateAnnotation,
  updateMessageContent,
} from '../sessions/records/annotations.ts';
import { type ImportMode, importSession, importSummary } from '../sessions/lifecycle/imports.ts';
import { exportSession, exportSummary } from '../sessions/transfer/exports.ts';
import type { Engines } from './create-engines.ts';
import type { ManagedSession } from '../sessions/types.ts';

/**
 * The half of the `SessionManager` that is about a session as a record: its properties, marks, shares and whether it
 * was read.
 */
export abstract class SessionCommands {
  /** For what is done here, in this process, and has no name of its own among these operations. */
  abstract readonly engine: Engines;

  /** Answers nothing for a session that is not known. */
  protected withSession<T>(id: string, use: (session: ManagedSession) => T): T | undefined {
    // A caller can't tell an unknown id from a `use` that returned `undefined`, so a `use` whose
    // success matters has to return something.
    const session = this.engine.sessions.get(id);
    return session && use(session);
  }

  /**
   * Waits for what `use` returns, so a failure in it rejects here, too. For an unknown id it
   * resolves just as after a change, and callers who must know the difference check for
   * themselves, as `setSessionSources` does.
   */
  protected async change(id: string, use: (session: ManagedSession) => unknown): Promise<void> {
    await this.withSession(id, use);
  }

  // What sessions are.

  setSessionField = <Field extends keyof SessionFields>(id: string, field: Field, value?: SessionFields[Field]) =>
    this.change(id, (session) => this.engine.properties.set(session, field, value));
  flagSession = (id: string) => this.setSessionField(id, 'isFlagged', true);
  unflagSession = (id: string) => this.setSessionField(id, 'isFlagged', false);
  archiveSession = (id: string) => this.setSessionField(id, 'isArchived', true);
  unarchiveSession = (id: string) => this.setSessionField(id, 'isArchived', false);
  setSessionStatus = (id: string, status: string) => this.setSessionField(id, 'sessionStatus', status);
  setSessionLabels = (id: string, labels: string[]) => this.setSessionField(id, 'labels', labels);
  /**
   * `null` says that the session belongs to no project, and becomes the `undefined` that
   * `setSessionField` also gets when its value is left out. The folder and the column below do the
   * same.
   */
  setSessionProjectId = (id: string, projectId: string | null) =>
    this.setSessionField(id, 'projectId', projectId ?? undefined);
  setSessionFolderId = (id: string, folderId: string | null) =>
    this.setSessionField(id, 'folderId', folderId ?? undefined);
  setKanbanColumn = (id: string, column: KanbanColumn | null) =>
    this.setSessionField(id, 'kanbanColumn', column ?? undefined);
  setTaskNodeCount = (id: string, count: number) => this.setSessionField(id, 'taskNodeCount', count);
  renameSession = (id: string, name: string) => this.change(id, (session) => this.engine.titles.rename(session, name));
  /**
   * Goes by the id alone and hands back what `refresh` answers, whereas `renameSession` looks the
   * session up first and drops the result.
   */
  refreshTitle = (id: string, words?: string[]) => this.engine.titles.refresh(id, words);
  labelSessionByRules = (id: string, message: string) =>
    this.change(id, (session) => this.engine.properties.labelByRules(session, message));
  /** A preset isn't stored, so whoever goes on with a session after a restart names it again. */
  setSessionPromptPreset = (id: string, preset: SystemPromptPreset): void =>
    void this.withSession(id, (session) => (session.systemPromptPreset = preset));

  async setSessionSources(id: string, slugs: string[]): Promise<void> {
    const change = this.withSession(id, (session) => this.engine.sources.set(session, slugs));
    // `change` would pass over an unknown id in silence; here the caller must hear of it. The
    // check comes before the `await`, because it is about whether `set` was called at all, not
    // about what the change resolves to.
    if (!change) throw new Error(`Session not found: ${id}`);
    await change;
  }
  async setSessionConnection(id: string, slug: string): Promise<void> {
    const change = this.withSession(id, (session) => this.engine.properties.setConnection(session, slug));
    // As for the sources, but the error is made from a message key, with the id as its value.
    if (!change) throw engineError('engine.session.notFound', { id });
    await change;
  }
  /**
   * Unlike the setters that turn `null` into `undefined`, this one passes both on as they are, so
   * `setModel` can tell a connection of `null` from one that was left out.
   */
  updateSessionModel = (id: string, _workspaceId: string, model: string | null, connection?: string | null) =>
    this.change(id, (session) => this.engine.properties.setModel(session, model, connection));
  setSessionThinkingLevel = (id: string, level: ThinkingLevel) =>
    this.change(id, (session) => this.engine.properties.setThinkingLevel(session, level));
  updateWorkingDirectory = (id: string, path: string) =>
    this.change(id, (session) => this.engine.properties.updateWorkingDirectory(session, path));

  /** The preview window saves an edited message. */
  updateMessageContent = (id: string, messageId: string, content: string) =>
    updateMessageContent(this.engine, id, messageId, content);
  /**
   * This and the next two differ in the word for the change and in the function that is applied to
   * the message; the rest is left to `changeAnnotations`.
   */
  addMessageAnnotation = (id: string, messageId: string, annotation: AnnotationV1) =>
    changeAnnotations(this.engine, id, messageId, 'add', (message) => addAnnotation(message, id, annotation));
  updateMessageAnnotation = (id: string, messageId: string, annotationId: string, patch: Partial<AnnotationV1>) =>
    changeAnnotations(this.engine, id, messageId, 'update', (message) =>
      updateAnnotation(message, id, annotationId, patch),
    );
  removeMessageAnnotation = (id: string, messageId: string, annotationId: string) =>
    changeAnnotations(this.engine, id, messageId, 'remove', (message) => removeAnnotation(message, annotationId));

  // Sessions that leave and arrive.

  checkSharing = () => this.engine.sharing.check();
  shareToViewer = (id: string, options?: ShareOptions) => this.engine.sharing.share(id, options);
  shareChainToViewer = (ids: string[], options?: ShareOptions) => this.engine.sharing.shareChain(ids, options);
  updateShare = (id: string, options?: ShareOptions) => this.engine.sharing.update(id, options);
  revokeShare = (id: string) => this.engine.sharing.revoke(id);

  /**
   * Inside the arrow function the bare name means the imported function, not this field, which is
   * reached only through `this`. So it doesn't call itself; the same goes for `importSession` and
   * `updateMessageContent`.
   */
  exportSession = (id: string, workspaceId: string) => exportSession(this.engine, id, workspaceId);
  exportRemoteSessionTransfer = (id: string, workspaceId: string) => exportSummary(this.engine, id, workspaceId);
  /**
   * The bundle is `unknown`, so `importSession` has to establish its shape before it can read from
   * it. The payload below is handed over in the same way.
   */
  importSession = (workspaceId: string, bundle: unknown, mode: ImportMode) =>
    importSession(this.engine, workspaceId, bundle, mode);
  importRemoteSessionTransfer = (workspaceId: string, payload: unknown) =>
    importSummary(this.engine, workspaceId, payload);

  // What the user has seen.

  setActiveViewingSession = (id: string | undefined, workspaceId: string, clientId: string) =>
    this.engine.readState.setActiveViewing(id, workspaceId, clientId);
  clearActiveViewingSession = (clientId: string) => this.engine.readState.forgetClient(clientId);
  /**
   * A client that is gone no longer looks at a session, so its loss ends in the same step as its
   * own request to clear the view.
   */
  onClientDisconnected = (clientId: string) => this.clearActiveViewingSession(clientId);
  markSessionRead = (id: string) => this.change(id, (session) => this.engine.readState.markRead(session));
  markSessionUnread = (id: string) => this.change(id, (session) => this.engine.readState.markUnread(session));
  /**
   * From here on nothing is looked up by session: the read state is asked about a whole workspace
   * or about everything it keeps.
   */
  markAllSessionsRead = (workspaceId: string) => this.engine.readState.markAllRead(workspaceId);
  getUnreadSummary = () => this.engine.readState.getSummary();
  listUnreadSessions = () => this.engine.readState.list();
  refreshBadge = () => this.engine.readState.refreshBadge();
}
