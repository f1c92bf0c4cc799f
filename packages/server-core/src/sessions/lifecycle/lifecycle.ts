import { existsSync } from 'node:fs';
import { basename, relative } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { settleKilledScript } from '@velto/session-tools-core/runtime/session-guard';
import { cleanupModeState } from '@velto/shared/permissions/mode-manager';
import { unregisterSessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import type { Workspace } from '@velto/shared/config/types';
import { closeSessionDraft } from '@velto/shared/config/drafts';
import { getWorkspaces } from '@velto/shared/config/workspaces';
import type { CreateSessionOptions, Session } from '@velto/shared/protocol/sessions';
import { followWorkspace } from '@velto/shared/sessions/format/portable-path';
import { forgetMaking, getSessionFilePath, getSessionPath, isMadeHere } from '@velto/shared/sessions/paths';
import { sessionPersistenceQueue } from '@velto/shared/sessions/persistence-queue';
import {
  createSession,
  deleteSession,
  headerToMetadata,
  isCopiedSession,
  listSessions,
  listSessionsInSlices,
  removeSession,
  renameCopiedSessions,
} from '@velto/shared/sessions/storage';
import type { SessionHeader, SessionMetadata } from '@velto/shared/sessions/types';
import { forgetSessionDeletion } from '@velto/shared/sessions/writing/deleted-sessions';
import { isWorkspaceAway, requireWorkspacePresent } from '@velto/shared/utils/disk/workspace-presence';
import { messageOf } from '@velto/shared/utils/message-of';
import { normalizePath } from '@velto/shared/utils/paths';
import { loadWorkspaceConfig } from '@velto/shared/workspaces/config';
import { findElsewhereInGit } from '@velto/shared/workspaces/git-answers';
import { getWorkspaceSessionsPath } from '@velto/shared/workspaces/paths';
import { isValidWorkingDirectory } from '../../domain/path-validation.ts';
import { hangUpShellJobs } from '../background/shell-jobs.ts';
import { establishBranch, validateBranch } from '../branching/branching.ts';
import { resolveContext } from '../records/backend-context.ts';
import { choicesIn } from '../records/choices.ts';
import { runsElsewhere } from '../records/cut-off.ts';
import { createManagedSession, registerSession } from '../records/managed-session.ts';
import { newSessionFields } from '../records/new-session-fields.ts';
import { toSession } from '../records/session-views.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { SessionSharing } from '../sharing/sharing.ts';
import { settleCutOff } from '../turns/interruptions.ts';
import type { SessionTurns } from '../turns/session-turns.ts';
import { settleSteering } from '../turns/waiting-messages.ts';
import type { ManagedSession, QueuedSend } from '../types.ts';
import type { Safekeeping } from './safekeeping.ts';

type Engine = SessionTurns & { sharing: SessionSharing; safekeeping: Safekeeping };

const ABORT_GRACE_MS = 100;
const WIPE_MS = 10_000;

/** How sessions come and go. */
export class SessionLifecycle {
  readonly #engine: Engine;
  readonly #deletions = new WeakMap<ManagedSession, Promise<void>>();
  /** By workspace, when all its chats were deleted at once. */
  readonly #wipedAt = new Map<string, number>();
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

  #loadWorkspace(workspace: Workspace, listed: SessionMetadata[], isCopy = false): number {
    const copied = listed.map(({ id }) => id).filter((id) => isCopy || this.#isTakenElsewhere(workspace, id));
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
      registerSession(this.#engine, session);
      if (header.isTurnRunning && !runsElsewhere(header, workspace.id)) void clearUpKilledScript(session);
    }
    return headers.length;
  }

  #isTakenElsewhere({ rootPath }: Workspace, id: string): boolean {
    const known = this.#engine.sessions.get(id);
    return known !== undefined && isCopiedSession(rootPath, known.workspace.rootPath, id);
  }

  /** Sessions of a workspace that was added after the start. */
  loadNewWorkspace(workspace: Workspace): void {
    const isNew = !this.unread.has(workspace.id);
    this.#loadWorkspace(workspace, listSessions(workspace.rootPath), isNew && this.#hasUnreadOriginal(workspace));
    this.unread.delete(workspace.id);
  }

  /** Another computer, which shares the folder, has made the session. */
  takeFromElsewhere({ id, rootPath }: Pick<Workspace, 'id' | 'rootPath'>, header: SessionHeader): void {
    const workspace = getWorkspaces().find((listed) => listed.id === id);
    const metadata = workspace && !isMadeHere(rootPath, header.id) && headerToMetadata(header, rootPath);
    if (!metadata) return;
    this.#loadWorkspace(workspace, [metadata]);
    const session = this.#engine.sessions.get(header.id);
    if (session?.workspace.id === id && !session.hidden) this.#engine.events.emit(session, 'session_created', {});
  }

  /** Another computer has deleted it. */
  async leaveToOthers(session: ManagedSession): Promise<void> {
    const { id, workspace, isDeleted, isProcessing } = session;
    const { rootPath } = workspace;
    const isThere = isWorkspaceAway(rootPath) || existsSync(getSessionPath(rootPath, id));
    // The watcher tells of each, and some are not written yet.
    const isSavedAnew = Date.now() - (this.#wipedAt.get(rootPath) ?? 0) < WIPE_MS;
    if (isThere || isDeleted || isProcessing || isSavedAnew) return;
    if (!existsSync(getWorkspaceSessionsPath(rootPath))) return this.#saveAnew(rootPath);
    if (this.#engine.safekeeping.isEmptied(workspace.id)) return;
    this.#engine.safekeeping.followSoon();
    forgetMaking(workspace.rootPath, id);
    this.#engine.signals.raise('sessionDeleting', session);
    await this.#forget(session, 'session deleted elsewhere');
    this.#engine.events.emit(session, 'session_deleted', {});
    this.#engine.readState.announce();
  }

  /** Nobody deletes all chats at once, but a clean-up of the repository does. What was opened here is still known. */
  async #saveAnew(rootPath: string): Promise<void> {
    this.#wipedAt.set(rootPath, Date.now());
    const ofWorkspace = [...this.#engine.sessions.values()].filter(({ workspace }) => workspace.rootPath === rootPath);
    const known = ofWorkspace.filter(({ messagesLoaded }) => messagesLoaded);
    const files = known.map(({ id }) => normalizePath(relative(rootPath, getSessionFilePath(rootPath, id))));
    // Out of a stash of all files, git could not bring them back over ours.
    if ((await findElsewhereInGit(rootPath, files.slice(0, 1))).size > 0) return;
    for (const session of known) this.#engine.history.persist(session);
  }

  /** For a workspace whose drive is away. Once that is back, the ids must be its own. */
  #hasUnreadOriginal({ id, folder }: Workspace): boolean {
    const originals = getWorkspaces().filter((other) => other.id !== id && other.folder?.id === folder?.id);
    return folder !== undefined && originals.some((other) => this.unread.has(other.id));
  }

  async create(
    workspaceId: string,
    options: CreateSessionOptions = {},
    { emitCreatedEvent = true } = {},
  ): Promise<Session> {
    const workspace = getWorkspaces().find(({ id }) => id === workspaceId);
    if (!workspace) throw new Error(`Workspace ${workspaceId} not found`);
    const branch = await validateBranch(this.#engine, workspace, options);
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
    session.usualConnection = resolveContext(session).connection?.slug;
    registerSession(this.#engine, session);
    if (options.goesUnused) session.begunWith = choicesIn(session);
    // What a new chat starts with counts as a change; the hidden steps of a flow must set nothing off.
    if (!session.hidden) this.#engine.automations.forgetSession(session);
    if (!branch) this.#engine.history.persist(session);
    else {
      await establishBranch(this.#engine, session, branch).catch(async (error: unknown) => {
        await this.discard(session);
        throw new Error(`Could not create branch: ${messageOf(error)}`, { cause: error });
      });
    }
    if (emitCreatedEvent) this.#engine.events.emit(session, 'session_created', {});
    if (!session.hidden) this.#engine.signals.raise('sessionChanged', session);
    return toSession(session);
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
    const { events, readState, signals } = this.#engine;
    // From here on nothing is taken, written or started for it.
    session.isDeleted = true;
    signals.raise('sessionDeleting', session);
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
    this.#engine.automations.sessionDeleted(session);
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
    registerSession(this.#engine, session);
    if (!session.messagesLoaded) return;
    session.messageQueue = waiting;
    // This writes the session, too: what waited to be written was dropped.
    await settleCutOff(this.#engine, session);
  }

  /**
   * Lets go of a workspace that was taken off the list, as at the end of the application: its files stay as they are.
   */
  async closeWorkspace(workspaceId: string): Promise<void> {
    await this.#closeSessions(workspaceId);
    await this.#engine.safekeeping.forget(workspaceId);
    this.#engine.readState.forgetWorkspace(workspaceId);
    this.#engine.readState.announce();
  }

  async #closeSessions(workspaceId: string): Promise<void> {
    const { sessions, turns, history } = this.#engine;
    this.#engine.automations.close(workspaceId);
    this.#engine.signals.raise('workspaceClosing', workspaceId);
    const close = async (session: ManagedSession) => {
      await this.#stop(session);
      if (session.turn && !session.turn.ended) turns.onProcessingStopped(session.id, 'interrupted');
      await history.flush(session.id);
      await this.#forget(session, 'workspace removed');
    };
    await Promise.all([...sessions.values()].filter(({ workspace }) => workspace.id === workspaceId).map(close));
  }

  /**
   * Lets go of a workspace whose folder was moved, until it is opened at its new place. What could not be written since
   * goes along; agents that are at work would go on at the old place.
   */
  async leavePlace({ id, rootPath: before }: Workspace, rootPath: string): Promise<void> {
    for (const session of this.#engine.sessions.values()) {
      // A clone that has the old place may have chats of its own by now.
      if (session.workspace.id !== id || existsSync(getSessionFilePath(before, session.id))) continue;
      const isUnsaved = sessionPersistenceQueue.getUnsaved(before, session.id).length > 0;
      sessionPersistenceQueue.cancel(session.id, before);
      Object.assign(session, followWorkspace(session, before, rootPath));
      session.workspace = { ...session.workspace, rootPath };
      if (isUnsaved) this.#engine.history.persist(session);
    }
    // The workspace's windows stay with the chats that they show.
    await this.#closeSessions(id);
  }

  /** Messages that wait stay stored as waiting; gives them back. */
  async #stop(session: ManagedSession): Promise<QueuedSend[]> {
    settleSteering(this.#engine, session);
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
