import { basename } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { settleKilledScript } from '@velto/session-tools-core/runtime/session-guard';
import { cleanupModeState } from '@velto/shared/permissions/mode-manager';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { unregisterSessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import type { SpawnSessionRequest, SpawnSessionResult } from '@velto/shared/agent/backend/types';
import type { Workspace } from '@velto/shared/config/types';
import { closeSessionDraft, openSessionDraft } from '@velto/shared/config/drafts';
import { getWorkspaces } from '@velto/shared/config/workspaces';
import { loadLabelConfig } from '@velto/shared/labels/config';
import { resolveSessionLabels } from '@velto/shared/labels/resolve';
import { pickFirstSessions } from '@velto/shared/protocol/first-sessions';
import type { CreateSessionOptions, Session } from '@velto/shared/protocol/sessions';
import { getSessionPath } from '@velto/shared/sessions/paths';
import { sessionPersistenceQueue } from '@velto/shared/sessions/persistence-queue';
import {
  createSession,
  deleteSession,
  isCopiedSession,
  listSessions,
  listSessionsInSlices,
  removeSession,
  renameCopiedSessions,
} from '@velto/shared/sessions/storage';
import type { SessionMetadata } from '@velto/shared/sessions/types';
import { forgetSessionDeletion } from '@velto/shared/sessions/writing/deleted-sessions';
import { requireWorkspacePresent } from '@velto/shared/utils/disk/workspace-presence';
import { loadWorkspaceConfig } from '@velto/shared/workspaces/config';
import { isValidWorkingDirectory } from '../../domain/path-validation.ts';
import { readAgentAttachments } from '../agents/agent-attachments.ts';
import { hangUpShellJobs } from '../background/shell-jobs.ts';
import type { SessionEngine } from '../engine.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import { withStreamingReply } from '../records/history.ts';
import { managedToSession } from '../records/session-record.ts';
import type { ManagedSession, QueuedSend } from '../types.ts';
import { createManagedSession } from '../records/managed-session.ts';
import { newSessionFields } from '../records/new-session-fields.ts';

type Engine = Pick<
  SessionEngine,
  | 'sessions'
  | 'events'
  | 'history'
  | 'agents'
  | 'inbox'
  | 'turns'
  | 'interruptions'
  | 'permissions'
  | 'requests'
  | 'modes'
  | 'browser'
  | 'readState'
  | 'completion'
  | 'runs'
  | 'air'
  | 'taskSessions'
  | 'automations'
  | 'branching'
  | 'sharing'
>;

const ABORT_GRACE_MS = 100;

/** From the least to the most that an agent may do unasked. */
const MODE_RANK: readonly PermissionMode[] = ['safe', 'ask', 'allow-all'];

const atMost = (mode: PermissionMode, limit: PermissionMode): PermissionMode =>
  MODE_RANK.indexOf(mode) > MODE_RANK.indexOf(limit) ? limit : mode;

/** How sessions come and go. */
export class SessionLifecycle {
  readonly #engine: Engine;
  readonly #deletions = new WeakMap<ManagedSession, Promise<void>>();
  /** Workspaces whose sessions could not be read at the start. */
  readonly unread = new Set<string>();

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  /** The headers on disk, by workspace. One that cannot be read leaves the others their sessions. */
  async readFromDisk(): Promise<Map<string, SessionMetadata[]>> {
    const listings = new Map<string, SessionMetadata[]>();
    for (const { id, rootPath } of getWorkspaces()) {
      try {
        requireWorkspacePresent(rootPath);
        listings.set(id, await listSessionsInSlices(rootPath));
      } catch (error) {
        this.unread.add(id);
        sessionLogger().error('Failed to load sessions from disk:', id, error);
      }
    }
    return listings;
  }

  /** Fills the registry in one go, so that nobody sees half a workspace. */
  load(listings: ReadonlyMap<string, SessionMetadata[]>): void {
    let count = 0;
    for (const workspace of getWorkspaces()) {
      try {
        count += this.#loadWorkspace(workspace, listings.get(workspace.id) ?? []);
      } catch (error) {
        sessionLogger().error('Failed to load sessions from disk:', workspace.id, error);
      }
    }
    sessionLogger().info(`Loaded ${count} sessions from disk (metadata only)`);
  }

  #loadWorkspace(workspace: Workspace, listed: SessionMetadata[]): number {
    const copied = listed.map(({ id }) => id).filter((id) => this.#isTakenElsewhere(workspace, id));
    const headers = copied.length ? renameCopiedSessions(workspace.rootPath, copied) : listed;
    const usual = loadWorkspaceConfig(workspace.rootPath)?.defaults?.workingDirectory;
    // Agents refuse commands for a folder that has gone, and these sessions never chose it.
    const defaultDirectory = usual && isValidWorkingDirectory(usual).valid ? usual : undefined;
    for (const header of headers) {
      const known = this.#engine.sessions.get(header.id);
      if (known) {
        // A workspace that was taken off the list comes back under a new id, and its sessions have gone on meanwhile.
        if (known.workspace.rootPath === workspace.rootPath) known.workspace = workspace;
        this.#engine.automations.noteSession(known);
        continue;
      }
      const { id, workingDirectory: chosen = defaultDirectory } = header;
      // One that works in its own folder still does where the workspace has been moved.
      const workingDirectory = chosen && basename(chosen) === id ? getSessionPath(workspace.rootPath, id) : chosen;
      const session = createManagedSession(header, workspace, { workingDirectory });
      // Somebody may have put a deleted folder back, and no change to it would be saved.
      forgetSessionDeletion(getSessionPath(workspace.rootPath, header.id));
      this.register(session);
      if (header.isTurnRunning) void clearUpKilledScript(session);
    }
    return headers.length;
  }

  #isTakenElsewhere({ rootPath }: Workspace, id: string): boolean {
    const known = this.#engine.sessions.get(id);
    return known !== undefined && isCopiedSession(rootPath, known.workspace.rootPath, id);
  }

  register(session: ManagedSession): void {
    this.#engine.sessions.set(session.id, session);
    openSessionDraft(session.id);
    this.#engine.modes.restore(session);
    this.#engine.automations.noteSession(session);
  }

  /** Sessions of a workspace that was added after the start. */
  loadNewWorkspace(workspace: Workspace): void {
    this.#loadWorkspace(workspace, listSessions(workspace.rootPath));
    this.unread.delete(workspace.id);
  }

  async create(
    workspaceId: string,
    options: CreateSessionOptions = {},
    { emitCreatedEvent = true } = {},
  ): Promise<Session> {
    const workspace = getWorkspaces().find(({ id }) => id === workspaceId);
    if (!workspace) throw new Error(`Workspace ${workspaceId} not found`);
    const branch = await this.#engine.branching.validate(workspace, options);
    const { rootPath } = workspace;
    const fields = newSessionFields(rootPath, options);
    const stored = await createSession(rootPath, fields);
    const failure = sessionPersistenceQueue.getFailure(rootPath, stored.id);
    if (failure) {
      await deleteSession(rootPath, stored.id);
      throw failure;
    }
    const { thinkingLevel, systemPromptPreset } = fields;
    const session = createManagedSession(stored, workspace, {
      messagesLoaded: true,
      thinkingLevel,
      systemPromptPreset,
      missingConnection: fields.llmConnection ? undefined : options.llmConnection,
    });
    session.usualConnection = this.#engine.agents.resolveContext(session).connection?.slug;
    this.register(session);
    // What a new chat starts with counts as a change; the hidden steps of a flow must set nothing off.
    if (!session.hidden) this.#engine.automations.forgetSession(session);
    if (branch) await this.#engine.branching.establish(session, branch);
    else this.#engine.history.persist(session);
    if (emitCreatedEvent) this.#engine.events.emit(session, 'session_created', {});
    if (options.applyTaskLabel) {
      await this.#engine.taskSessions
        .applyLabel(session.id, options.parentSessionId)
        .catch((error: unknown) => sessionLogger().warn(`Session ${session.id} got no task label:`, error));
    }
    return this.toSession(session);
  }

  toSession(session: ManagedSession, overrides?: Partial<Session>): Session {
    return managedToSession(session, this.#engine.agents.supportsBranching(session), overrides);
  }

  async getWithMessages(sessionId: string): Promise<Session | null> {
    const { sessions, history, events } = this.#engine;
    const managed = sessions.get(sessionId);
    if (managed) await history.readAhead(managed);
    // What still waits to be pushed would come once more after an answer that holds it.
    await events.allTold(sessionId);
    const session = sessions.get(sessionId);
    if (!session) return null;
    history.ensureLoaded(session);
    events.flushDelta(sessionId, session.workspace.id);
    return this.toSession(session, { messages: withStreamingReply(session) });
  }

  /** With about the last `count` messages. A turn that is cut in two would be drawn as another one. */
  async getWithEnd(sessionId: string, count: number): Promise<Session | null> {
    const managed = this.#engine.sessions.get(sessionId);
    const end = managed && (await this.#engine.history.peekAtEnd(managed));
    const session = end ? this.toSession(managed, { messages: end }) : await this.getWithMessages(sessionId);
    if (!session) return null;
    const { messages } = session;
    const start = messages.findLastIndex(({ role }, index) => role === 'user' && index <= messages.length - count);
    return { ...session, messages: messages.slice(Math.max(start, 0)) };
  }

  /** With `openIds`, only what a starting window needs first. */
  list(workspaceId?: string, openIds?: readonly string[]): Session[] {
    // The backend hangs on the settings files; reading them for each of thousands of sessions takes seconds.
    const branching = new Map<string, boolean>();
    const supportsBranching = (session: ManagedSession) => {
      const key = `${session.workspace.id} ${session.llmConnection ?? ''}`;
      const known = branching.get(key) ?? this.#engine.agents.supportsBranching(session);
      branching.set(key, known);
      return known;
    };
    const all = [...this.#engine.sessions.values()].filter(
      ({ workspace }) => workspaceId === undefined || workspace.id === workspaceId,
    );
    return (openIds ? pickFirstSessions(all, openIds) : all).map((session) =>
      managedToSession(session, supportsBranching(session)),
    );
  }

  /** A task that an agent hands to a session of its own, which works on by itself. */
  async spawn(parent: ManagedSession, request: SpawnSessionRequest): Promise<SpawnSessionResult> {
    const { prompt, name, workingDirectory, attachments } = request;
    sessionLogger().info(`Session ${parent.id} spawns a session: ${name ?? '(unnamed)'}`);
    const limit = parent.permissionMode ?? 'ask';
    // Agents write names, and a label is shown only by its id.
    const labels = resolveSessionLabels(request.labels ?? [], loadLabelConfig(parent.workspace.rootPath).labels);
    const session = await this.create(parent.workspace.id, {
      name,
      workingDirectory,
      llmConnection: request.llmConnection ?? parent.llmConnection,
      model: request.model ?? parent.model,
      enabledSourceSlugs: request.enabledSourceSlugs ?? parent.enabledSourceSlugs,
      // An agent that has to ask must not get round it by way of a child that needs not.
      permissionMode: atMost(request.permissionMode ?? limit, limit),
      thinkingLevel: request.thinkingLevel ?? parent.thinkingLevel,
      labels: request.labels ? [...labels.resolved, ...labels.unknown] : parent.labels,
      projectId: request.projectId ?? parent.projectId,
      parentSessionId: parent.id,
      // Without its depth, an automation's session could start automations through its children without end.
      triggeredBy: parent.triggeredBy,
    });
    const folders = workingDirectory ? [workingDirectory] : [];
    const files = await readAgentAttachments(parent, attachments, 'Spawn session', folders);
    this.#engine.inbox
      .send(session.id, { message: prompt, attachments: files })
      .catch((error: unknown) =>
        sessionLogger().error(`Failed to send message to spawned session ${session.id}:`, error),
      );
    return {
      sessionId: session.id,
      name: session.name ?? name ?? session.id,
      status: 'started',
      connection: session.llmConnection,
      model: session.model,
    };
  }

  /** Rejects when its folder stays; so does the session then. */
  async delete(sessionId: string): Promise<void> {
    const session = this.#engine.sessions.get(sessionId);
    if (!session) return sessionLogger().warn(`Cannot delete session: ${sessionId} not found`);
    if (!session.isDeleted) this.#deletions.set(session, this.#delete(session));
    await this.#deletions.get(session);
  }

  async #delete(session: ManagedSession): Promise<void> {
    const sessionId = session.id;
    const { events, readState } = this.#engine;
    // From here on nothing is taken, written or started for it.
    session.isDeleted = true;
    this.#engine.runs.stopTaskOf(session.workspace.id, sessionId);
    const waiting = await this.#stop(session);
    await this.#engine.sharing.release(session);
    await this.#forget(session, 'session deleted');
    try {
      await removeSession(session.workspace.rootPath, sessionId);
    } catch (error) {
      await this.#takeBack(session, waiting);
      throw error;
    }
    await closeSessionDraft(sessionId).catch((error: unknown) =>
      sessionLogger().warn(`The draft of deleted session ${sessionId} is still on disk:`, error),
    );
    events.emit(session, 'session_deleted', {});
    readState.announce();
    sessionLogger().info(`Deleted session ${sessionId}`);
  }

  /** Takes back a session that no window was told of, since its making failed half-way. Never fails. */
  async discard(session: ManagedSession): Promise<void> {
    await this.#forget(session, 'creation failed');
    await deleteSession(session.workspace.rootPath, session.id);
  }

  async #takeBack(session: ManagedSession, waiting: QueuedSend[]): Promise<void> {
    session.isDeleted = false;
    this.register(session);
    if (!session.messagesLoaded) return;
    session.messageQueue = waiting;
    // This writes the session, too: what waited to be written was dropped.
    await this.#engine.interruptions.settleCutOff(session);
  }

  /**
   * Lets go of a workspace that was taken off the list, as at the end of the application: its files stay as they are.
   */
  async closeWorkspace(workspaceId: string): Promise<void> {
    const { sessions, turns, history, readState } = this.#engine;
    this.#engine.automations.close(workspaceId);
    this.#engine.runs.detach(workspaceId);
    this.#engine.air.close(workspaceId);
    const close = async (session: ManagedSession) => {
      await this.#stop(session);
      if (session.turn && !session.turn.ended) turns.onProcessingStopped(session.id, 'interrupted');
      await history.flush(session.id);
      await this.#forget(session, 'workspace removed');
    };
    await Promise.all([...sessions.values()].filter(({ workspace }) => workspace.id === workspaceId).map(close));
    readState.forgetWorkspace(workspaceId);
    readState.announce();
  }

  /** Messages that wait stay stored as waiting; gives them back. */
  async #stop(session: ManagedSession): Promise<QueuedSend[]> {
    this.#engine.inbox.settleSteering(session);
    const waiting = session.messageQueue.splice(0);
    if (!session.isProcessing || !session.agent) return waiting;
    session.stopRequested = true;
    session.agent.forceAbort('user_stop');
    await wait(ABORT_GRACE_MS);
    return waiting;
  }

  async #forget(session: ManagedSession, reason: string): Promise<void> {
    const { id } = session;
    const { events, history, permissions, agents, turns, requests } = this.#engine;
    const isPaused =
      (session.messagesLoaded && requests.getOpenQuestion(session)) ||
      session.pendingAuthRequest ||
      session.autoRetryPending ||
      requests.isAwaitingPlan(session);
    await history.abandon(session);
    // Whoever waits for its answer has to hear that none will come.
    if (session.turn && !session.turn.ended) turns.onProcessingStopped(id, 'interrupted');
    turns.setProcessing(session, false);
    events.forget(id);
    permissions.forget(id);
    if (session.agent) void hangUpShellJobs(id);
    await agents.dispose(session, reason);
    unregisterSessionScopedToolCallbacks(id);
    cleanupModeState(id);
    this.#engine.browser.forget(session);
    this.#engine.automations.forgetSession(session);
    this.#engine.sessions.delete(id);
    // A run passed over the end of its last turn, and waits for the next.
    if (isPaused)
      this.#engine.completion.emit({ sessionId: id, workspaceId: session.workspace.id, reason: 'interrupted' });
  }
}

const clearUpKilledScript = ({ workspace, id }: ManagedSession): Promise<void> =>
  settleKilledScript(getSessionPath(workspace.rootPath, id)).catch((error: unknown) =>
    sessionLogger().warn(`What a script left in session ${id} was not undone:`, error),
  );
