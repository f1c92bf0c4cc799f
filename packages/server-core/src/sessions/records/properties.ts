import { getLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import type { LlmConnection } from '@velto/shared/config/llm/llm-connections';
import type { ThinkingLevel } from '@velto/shared/config/models/thinking';
import { withoutDeletedLabels } from '@velto/shared/labels/operations';
import { invalidateContextFileCache } from '@velto/shared/prompts/context-files';
import { agentWordsAfter, type Reach } from '@velto/shared/permissions/reach';
import type { SessionFields } from '@velto/shared/sessions/types';
import { invalidateSkillsCache } from '@velto/shared/skills/storage';
import { loadWorkspaceConfig } from '@velto/shared/workspaces/config';
import { engineError } from '@velto/shared/i18n/say';
import { isValidWorkingDirectory, withHome } from '../../domain/path-validation.ts';
import type { Ground } from '../ground.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';
import { resolveContext, supportsBranching } from './backend-context.ts';
import { eventsOf } from './field-events.ts';
import type { SessionHistory } from './history.ts';
import { findOwnModel, workspaceModel } from './new-session-fields.ts';
import type { ReadState } from './read-state.ts';
import { findRuleLabels } from './rule-labels.ts';

type Engine = Ground & { history: SessionHistory; readState: ReadState };

type Setter<Field extends keyof SessionFields> = (
  value: SessionFields[Field] | undefined,
  session: ManagedSession,
) => Partial<SessionFields>;

/** What a new value of these sets. That of any other field sets only itself. */
const SETTERS: { [Field in keyof SessionFields]?: Setter<Field> } = {
  isArchived: (isArchived) => ({ isArchived, archivedAt: isArchived ? Date.now() : undefined }),
  labels: (entries = [], { workspace }) => ({ labels: withoutDeletedLabels(workspace.rootPath, entries) }),
};

/** Changes of what a session is, rather than what it says. */
export class SessionProperties {
  readonly #engine: Engine;

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  /** Settles when the change is on disk, so that a window that reads the session again sees it. */
  async #change(session: ManagedSession, changes: Partial<SessionFields>): Promise<void> {
    Object.assign(session, changes);
    this.tell(session, Object.keys(changes) as (keyof SessionFields)[]);
    await this.#engine.history.save(session, changes);
    this.#engine.signals.raise('sessionChanged', session);
  }

  tell(session: ManagedSession, changed: readonly (keyof SessionFields)[]): void {
    const { events, readState } = this.#engine;
    for (const [type, fields] of eventsOf(session, changed)) events.emit(session, type, fields);
    if (changed.includes('llmConnection') && session.llmConnection) this.tellConnection(session, session.llmConnection);
    if (changed.includes('isArchived')) readState.announce();
  }

  /** An agent that makes the change is named by its mode, and its words reach no further. */
  set<Field extends keyof SessionFields>(
    session: ManagedSession,
    field: Field,
    value: SessionFields[Field] | undefined,
    byAgent?: Reach,
  ): Promise<void> {
    const changes: Partial<SessionFields> = SETTERS[field]?.(value, session) ?? { [field]: value };
    return this.#change(session, { ...changes, ...this.agentWordsWith(session, changes, byAgent) });
  }

  agentWordsWith(session: ManagedSession, changes: Partial<SessionFields>, byAgent: Reach): Partial<SessionFields> {
    const agentWords = agentWordsAfter(session, { ...session, ...changes }, byAgent);
    return agentWords || session.agentWords ? { agentWords } : {};
  }

  /** Adds the labels whose automatic rules fit a message of the user; none is ever taken off. */
  async labelByRules(session: ManagedSession, message: string): Promise<void> {
    const own = new Set(session.labels);
    const labels = new Set([...own, ...findRuleLabels(session.workspace.rootPath, message)]);
    if (labels.size > own.size) await this.set(session, 'labels', [...labels]);
  }

  async setConnection(session: ManagedSession, connectionSlug: string): Promise<void> {
    this.#engine.history.ensureLoaded(session);
    if (session.messages.length > 0) throw engineError('engine.connection.changeTooLate');
    if (!getLlmConnection(connectionSlug)) throw new Error(`LLM connection "${connectionSlug}" not found`);
    await this.set(session, 'llmConnection', connectionSlug);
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
    const { connection } = resolveContext(session);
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
    const fields = { connectionSlug, supportsBranching: supportsBranching(session) };
    this.#engine.events.emit(session, 'connection_changed', fields);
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
    const saved = this.#change(session, { model, ...(isMoved && { llmConnection }) });
    session.agent?.setModel(resolveContext(session).resolvedModel);
    await saved;
  }

  setThinkingLevel(session: ManagedSession, thinkingLevel: ThinkingLevel): Promise<void> {
    session.agent?.setThinkingLevel(thinkingLevel);
    return this.set(session, 'thinkingLevel', thinkingLevel);
  }

  async updateWorkingDirectory(session: ManagedSession, path: string): Promise<void> {
    const workingDirectory = withHome(path);
    const check = isValidWorkingDirectory(workingDirectory);
    if (!check.valid) {
      sessionLogger().warn(`Working directory of session ${session.id} was refused: ${check.reason}`);
      return this.#engine.events.emit(session, 'working_directory_error', { error: check.reason.words });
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
