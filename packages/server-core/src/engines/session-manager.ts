/*
 * Takes calls that name a session or a workspace by id and passes them to the engines that
 * `createEngines` builds around this one object. The start has two stages: settings are migrated
 * and secrets separated first, then the sessions are read in the background, with an `InitGate`
 * for whoever must wait for that. Later a call usually finds its session in `engine.sessions`
 * through `withSession` or `change` and hands the live `ManagedSession` to one engine or helper.
 * At the end, `stopAgents` settles waiting messages and ends the agents, while `cleanup` disposes
 * the engines around them.
 */
import type { StoredAttachment } from '@velto/core/index';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { ExternalEventInput } from '@velto/shared/automations/events';
import type { AgentAttachment } from '@velto/shared/agent/backend/types';
import {
  migrateLegacyCredentials,
  migrateLegacyLlmConnectionsConfig,
  migrateOrphanedDefaultConnections,
} from '@velto/shared/config/llm/migrations';
import { getWorkspaces, noteFolders, separateSecrets } from '@velto/shared/config/workspaces';
import type { Workspace } from '@velto/shared/config/types';
import type {
  CreateSessionOptions,
  CredentialResponse,
  NeedsUser,
  PermissionResponseOptions,
  SendMessageOptions,
  Session,
  SessionCompleteEvent,
  SessionHost,
  SourceAuthResult,
} from '@velto/shared/protocol/sessions';
import { getSessionPath } from '@velto/shared/sessions/paths';
import { isWorkspaceAway } from '@velto/shared/utils/disk/workspace-presence';
import type { AirEngine } from './air-engine.ts';
import type { FlowCallRequest } from '../flows/invoke-flow.ts';
import { completeAuthRequest, respondToCredential } from '../sessions/agent-services/auth-requests.ts';
import { acceptPlan, answerQuestion } from '../sessions/agent-services/hand-offs.ts';
import { offerToTools } from '../sessions/agent-services/session-tools.ts';
import { startPrompt, type AutomationBinder, type PromptAutomationInput } from '../sessions/automations/prompt-runs.ts';
import { hasLiveBackgroundTasks } from '../sessions/background/background-tasks.ts';
import type { BrowserPaneHost } from '../sessions/browser/types.ts';
import { lastFailure, lastFinalReply } from '../sessions/records/message-records.ts';
import { reconcileMode } from '../sessions/records/permission-mode.ts';
import {
  activeSessionsInfo,
  workingFoldersOf,
  getWithEnd,
  getWithMessages,
  listSessions,
  toSession,
} from '../sessions/records/session-views.ts';
import { discoverDiskSlashCommands, slashCommandsOf } from '../sessions/records/slash-commands.ts';
import { setMode } from '../sessions/requests/permission-modes.ts';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import { cancelProcessing, type StopOptions } from '../sessions/turns/interruptions.ts';
import { passOnWaiting, settleSteering } from '../sessions/turns/waiting-messages.ts';
import type { ManagedSession } from '../sessions/types.ts';
import { applyTaskLabel, bindToTask, type TaskSettings } from '../tasks/task-sessions.ts';
import type { EventSink } from '../transport/types.ts';
import type { ExternalSubscriptionManager } from '../triggers/subscription-manager.ts';
import { createEngines, type Engines, type SessionManagerOptions } from './create-engines.ts';
import { InitGate } from './init-gate.ts';
import { SessionCommands } from './session-commands.ts';
import { type Messaging, messagingServices } from './tool-services.ts';

/**
 * Owns every session of every workspace. Each concern has a module of its own; this class is the door to them,
 * and where an id that a client sent becomes a session. An unknown id changes nothing.
 */
export class SessionManager extends SessionCommands implements SessionHost {
  readonly engine: Engines;
  /**
   * True only while `readFromDisk` runs. `setupConfigWatcher` turns every call away in that time,
   * and `#loadSessions` makes up for it afterwards.
   */
  #isReadingSessions = false;
  /**
   * Ends in one of two ways: `markReady` once the sessions are loaded, or `markFailed` from either
   * stage of the start.
   */
  readonly #initGate = new InitGate();
  /**
   * Stays undefined where no manager is set; the statuses of every workspace are then an empty
   * list.
   */
  #subscriptions?: ExternalSubscriptionManager;

  constructor(options: SessionManagerOptions = {}) {
    super();
    // The engines receive this manager before `engine` is assigned. Code that runs inside
    // `createEngines` may keep the reference, but can't reach `engine` through it yet.
    this.engine = createEngines(options, this);
  }

  // Start and end.

  setEventSink = (sink: EventSink): void => this.engine.events.setSink(sink);
  setBrowserPaneManager = (host: BrowserPaneHost): void => void (this.engine.browser.host = host);
  pinBrowserHostClient = (id: string, clientId: string): void =>
    this.withSession(id, () => this.engine.browser.pinClient(id, clientId));

  /**
   * Waits for both stages. A failure while the sessions are read comes after `beginInitializing`
   * has settled, so it is noted at the gate and not thrown by the first call.
   */
  async initialize(): Promise<void> {
    await this.beginInitializing();
    await this.waitForInit();
  }

  /** Ends when the settings can be used. The sessions are read afterwards, so a window can load meanwhile. */
  async beginInitializing(): Promise<void> {
    // These steps run one after the other, and one that throws ends the start before any session
    // is read. Only `separateSecrets` may fail without that.
    try {
      migrateLegacyLlmConnectionsConfig();
      migrateOrphanedDefaultConnections();
      await migrateLegacyCredentials();
      // Secrets that stay shared can be used as they are, and the next start tries again.
      await separateSecrets().catch((error: unknown) => sessionLogger().error('Secrets stay shared:', error));
      await this.engine.safekeeping.open(getWorkspaces());
      noteFolders();
    } catch (error) {
      // The error goes two ways: to the gate for those who wait in `waitForInit`, and on to the
      // caller of this method.
      this.#initGate.markFailed(error);
      throw error;
    }
    // Not awaited, so that the method can end while the reading goes on. No caller would see a
    // rejection here, hence the handler of its own.
    this.#loadSessions().catch((error: unknown) => {
      sessionLogger().error('The sessions could not be loaded:', error);
      this.#initGate.markFailed(error);
    });
  }

  /**
   * The order counts: read the listings, set up the watchers, load the sessions, start the watch
   * of the agents, and only then open the gate. An error in between leaves the later steps undone
   * and reaches the handler in `beginInitializing`.
   */
  async #loadSessions(): Promise<void> {
    this.#isReadingSessions = true;
    // `finally` lowers the flag even when the reading fails; otherwise no workspace could get a
    // watcher for as long as the process lives.
    const listings = await this.engine.lifecycle.readFromDisk().finally(() => (this.#isReadingSessions = false));
    // The workspaces are asked for anew after the reading. One that was added meanwhile had its
    // own call turned away by the flag and gets its watcher here.
    for (const { rootPath, id } of getWorkspaces()) this.setupConfigWatcher(rootPath, id);
    this.engine.lifecycle.load(listings);
    this.engine.agents.startWatch();
    // Last, so that whoever waited finds the sessions loaded and the watchers running.
    this.#initGate.markReady();
  }

  waitForInit = (): Promise<void> => this.#initGate.wait();

  /**
   * Sets up the watch and the automations of one workspace together. For a folder that is away it
   * does nothing, so the call has to be made again when the folder is back, as `openWorkspace`
   * does.
   */
  setupConfigWatcher(rootPath: string, workspaceId: string): void {
    // No automation runs before its sessions are known; all workspaces are set up when they are.
    if (this.#isReadingSessions || isWorkspaceAway(rootPath)) return;
    this.engine.watch.setup(rootPath, workspaceId);
    this.engine.automations.open(rootPath, workspaceId);
  }

  notifyConfigFileChange = (rootPath: string, relativePath: string): void =>
    this.engine.watch.notifyFileChange(rootPath, relativePath);
  flushSession = (sessionId: string): Promise<void> => this.engine.history.flush(sessionId);
  flushAllSessions = (): Promise<void> => this.engine.history.flushAll();

  /** After the last flush. Agents end with the process, or by `stopAgents` where it lives on. */
  cleanup(): void {
    // `stopAgents` disposes the runs and the automations as well. Where both methods are called,
    // these two must bear being disposed twice.
    this.engine.runs.dispose();
    this.engine.automations.dispose();
    const { watch, agents, events, permissions, history, safekeeping } = this.engine;
    agents.stopWatch();
    for (const concern of [watch, events, permissions, history, safekeeping]) concern.dispose();
  }

  /**
   * First closes what could bring new work: runs, automations, the canvas and the inbox. Only then
   * are the sessions gone through, so that nothing is added to one that has already been settled.
   */
  async stopAgents(): Promise<void> {
    this.engine.runs.dispose();
    // Agents that end raise events, which must start no new sessions now.
    this.engine.automations.dispose();
    const { sessions, agents, inbox } = this.engine;
    this.engine.air.close();
    inbox.close();
    // A loop of its own: the steering of all sessions is settled before the first agent is ended.
    for (const session of sessions.values()) settleSteering(this.engine, session);
    // That their agents end now is no failure to be told of.
    for (const session of sessions.values()) session.stopRequested ||= session.isProcessing;
    // The agents end side by side, not in turn. The map is copied into an array first, so a
    // session that leaves it meanwhile does not disturb the round. One that fails to end rejects
    // the whole at once, without waiting for the others.
    await Promise.all([...sessions.values()].map((session) => agents.dispose(session, 'shutdown')));
  }

  // Workspaces.

  getWorkspaces = (): Workspace[] => getWorkspaces();
  /** Without those of other servers: only a window of this machine would be led there, others find an empty folder. */
  getWorkspacesInfo = () =>
    getWorkspaces().flatMap(({ id, name, slug, remoteServer }) => (remoteServer ? [] : { id, name, slug }));

  getActiveSessionsInfo = () => activeSessionsInfo(this.engine.sessions.values());
  getActiveSessionCount = (workspaceId: string): number =>
    this.getActiveSessionsInfo().filter((session) => session.workspaceId === workspaceId).length;

  /** A workspace that was added after the start, with the sessions that its folder may already hold. */
  openWorkspace(workspace: Workspace): void {
    this.setupConfigWatcher(workspace.rootPath, workspace.id);
    this.engine.lifecycle.loadNewWorkspace(workspace);
    // Not awaited, unlike at the start: the workspace can be used before its safekeeping is open.
    void this.engine.safekeeping.open([workspace]);
  }

  /** Before a workspace is opened where its folder was moved to. */
  leavePlace(workspace: Workspace, rootPath: string): Promise<void> {
    // The watch is stopped under the path that `workspace` itself holds, not under `rootPath`, and
    // before the lifecycle is told.
    this.engine.watch.stop(workspace.rootPath);
    return this.engine.lifecycle.leavePlace(workspace, rootPath);
  }

  /** Reads the sessions that could not be read at the start. Throws while they still can't be. */
  catchUpWorkspace(workspaceId: string): void {
    // Only workspaces noted as unread go further, so the method can be called often without
    // loading sessions a second time.
    if (!this.engine.lifecycle.unread.has(workspaceId)) return;
    const workspace = getWorkspaces().find(({ id }) => id === workspaceId);
    // A workspace that is no longer listed, or whose folder is away, is passed over in silence.
    // Nothing here takes its id out of `unread`, so a later call tries again.
    if (workspace && !isWorkspaceAway(workspace.rootPath)) this.openWorkspace(workspace);
  }

  // Automations.

  getWorkspaceAutomationSummary = (workspaceId: string) => this.engine.automations.getSummary(workspaceId);
  /**
   * Only an explicit `false` starts the prompt without waiting for its end. With `true`, or with
   * the field left out, `execute` is called.
   */
  executePromptAutomation = (input: PromptAutomationInput) =>
    input.waitForCompletion === false ? startPrompt(this.engine, input) : this.engine.prompts.execute(input);
  emitExternalEvent = (workspaceId: string, input: ExternalEventInput) =>
    this.engine.automations.emitExternalEvent(workspaceId, input);
  reloadExternalSubscriptions = (workspaceId: string) => this.engine.automations.reloadSubscriptions(workspaceId);
  getExternalSubscriptionStatuses = (workspaceId: string) => this.#subscriptions?.getStatuses(workspaceId) ?? [];

  /** Before `initialize`. */
  setExternalSubscriptions(subscriptions: ExternalSubscriptionManager): void {
    // Kept in two places that must name the same manager: this class answers for the statuses from
    // its own field, and the automations work with theirs.
    this.#subscriptions = subscriptions;
    this.engine.automations.subscriptions = subscriptions;
  }

  setAutomationBinder = (binder: AutomationBinder): void => void (this.engine.prompts.binder = binder);
  /**
   * The services are made when an agent is built and are bound to its session. A registry
   * therefore has to be set before the agents that are to have these tools.
   */
  setMessagingRegistry = (registry: Messaging) =>
    this.engine.signals.on('agentBuilt', (session) => offerToTools(session.id, messagingServices(registry, session)));

  // Sessions.

  async createSession(
    workspaceId: string,
    options?: CreateSessionOptions,
    behaviour?: { emitCreatedEvent?: boolean },
  ): Promise<Session> {
    const session = await this.engine.lifecycle.create(workspaceId, options, behaviour);
    if (!options?.applyTaskLabel) return session;
    // The session exists by now, so a label that fails is only logged and the caller still gets
    // the session.
    await this.applyTaskLabel(session.id, options).catch((error: unknown) =>
      sessionLogger().warn(`Session ${session.id} got no task label:`, error),
    );
    // `session` was taken before the label was applied, so it is read again. If the session was
    // deleted meanwhile there is nothing to read, and the earlier state is returned.
    return this.withSession(session.id, (managed) => toSession(managed)) ?? session;
  }
  deleteSession = (id: string) => this.engine.lifecycle.delete(id);
  warmSession = (id: string) => this.engine.agents.warm(id);
  /** What waited over a restart goes on once a window opens the chat; for one that none may ever open. */
  async goOnUnseen(id: string): Promise<void> {
    // Called for its effect: the chat is read as if a window had opened it, and the result is
    // dropped. Unknown ids and sessions without a running turn are left alone.
    if (this.engine.sessions.get(id)?.isTurnRunning) await this.getSession(id);
  }

  /** Without messages; hidden and archived sessions are among them. */
  getSessions = (workspaceId?: string, openIds?: readonly string[]) => listSessions(this.engine, workspaceId, openIds);
  /** With the messages of a running turn as far as they exist. */
  getSession = (id: string) => this.#onceBack(id, () => getWithMessages(this.engine, id));
  getSessionEnd = (id: string, count: number) => this.#onceBack(id, () => getWithEnd(this.engine, id, count));
  /** A clean-up of the repository may just have taken the file of a chat that nobody has opened. */
  #onceBack<T>(id: string, read: () => Promise<T>): Promise<T> {
    const { safekeeping, sessions } = this.engine;
    // `bringBack` may give no promise; then `read` runs at once. If it gives one, `read` starts
    // only after it has resolved, and not at all when it rejects. `read` is handed over as a
    // function so that it can't begin too early.
    return safekeeping.bringBack(sessions.get(id)?.workspace.id ?? '')?.then(read) ?? read();
  }
  /**
   * The path is built from the id and workspace of the session that was found, not from the text
   * that was passed in. An unknown id gives null.
   */
  getSessionPath = (id: string): string | null =>
    this.withSession(id, ({ workspace, id }) => getSessionPath(workspace.rootPath, id)) ?? null;
  getSessionWorkspace = (id: string) => this.withSession(id, ({ workspace }) => workspace);
  getSessionWorkingDirectory = (id: string) => this.withSession(id, (session) => session.workingDirectory);
  getSessionProjectId = (id: string) => this.withSession(id, ({ projectId }) => projectId);
  getWorkingFolders = (workspaceId: string) => workingFoldersOf(this.engine.sessions.values(), workspaceId);
  getSessionModel = (id: string) => this.withSession(id, ({ model }) => model);
  /**
   * Undefined has two meanings here: no such session, or a session without a final reply.
   */
  getSessionFinalText = (id: string) => this.withSession(id, ({ messages }) => lastFinalReply(messages)?.content);

  getSessionLastError = (id: string) => this.withSession(id, ({ messages }) => lastFailure(messages)?.words);

  getSessionSlashCommands = (id: string) => slashCommandsOf(this.engine.sessions.get(id));
  getWorkspaceSlashCommands = () => discoverDiskSlashCommands();

  // Turns.

  /**
   * Settles when the message is queued or its turn has ended. `onAck` is called once, with the id of the stored
   * message, before the agent starts.
   */
  sendMessage(
    id: string,
    message: string,
    attachments?: AgentAttachment[] | null,
    storedAttachments?: StoredAttachment[] | null,
    options?: SendMessageOptions | null,
    onAck?: (messageId: string) => void,
  ): Promise<void> {
    // Null, a missing list and an empty list all become undefined, so the inbox has one form of
    // "nothing given" to deal with. `[]` has length 0 and is passed on as undefined, just like
    // null.
    return this.engine.inbox.send(id, {
      message,
      attachments: attachments?.length ? attachments : undefined,
      storedAttachments: storedAttachments?.length ? storedAttachments : undefined,
      options: options ?? undefined,
      onAck,
    });
  }

  /**
   * Takes the same way through the inbox as a message of the user, but marked with its purpose and
   * without attachments, options or `onAck`.
   */
  askForRun = (id: string, message: string) => this.engine.inbox.send(id, { message, purpose: 'run' });

  /**
   * The bare name in the body is the imported function. Written as `this.cancelProcessing`, the
   * method would call itself without end.
   */
  cancelProcessing = (id: string, silent = false, options?: StopOptions) =>
    cancelProcessing(this.engine, id, silent, options);

  /** Also ends the run of a task whose chat it is: on a phone nothing else would. Answers whether anything was at work. */
  async stopFromChat(id: string): Promise<boolean> {
    const { runs, sessions } = this.engine;
    const session = sessions.get(id);
    if (!session) return false;
    // Asked before anything is stopped, because the steps below can change each of these three
    // states.
    const isAtWork = session.isProcessing || this.isAwaitingAnswer(id) || hasLiveBackgroundTasks(session);
    const hadRun = runs.stopTaskOf(session);
    await this.cancelProcessing(id, false, { isFromChat: true });
    // A chat can be idle while its task still runs: `isAtWork` is then false and `hadRun` true,
    // and the answer is true.
    return isAtWork || hadRun;
  }

  onSessionComplete = (listener: (event: SessionCompleteEvent) => void, askedSessionId?: string) =>
    this.engine.completion.add(listener, askedSessionId);
  isAwaitingAuth = (id: string) => this.engine.sessions.get(id)?.pendingAuthRequest !== undefined;
  isAwaitingAnswer = (id: string) => this.getOpenQuestion(id) !== undefined;
  /**
   * Without a pending retry the chain gives undefined, which is not `false`, so the answer is no.
   * It is yes only for a retry that is there and not committed yet.
   */
  isAwaitingSourceActivation = (id: string) => this.engine.sessions.get(id)?.autoRetryPending?.committed === false;
  isAwaitingPlan = (id: string) =>
    this.withSession(id, (session) => this.engine.requests.isAwaitingPlan(session)) ?? false;
  getLastPlan = (id: string) => this.withSession(id, (session) => this.engine.requests.getLastPlan(session));
  getWorkAfterPause = (id: string) =>
    this.withSession(id, (session) => this.engine.requests.getWorkAfterPause(session));
  passOnWaiting = (id: string): void => this.withSession(id, (session) => passOnWaiting(this.engine, session));
  cancelOpenRequests = (id: string) =>
    this.change(id, (session) => {
      // The history comes first, so that `cancelAll` works on a session whose messages are there.
      this.engine.history.ensureLoaded(session);
      this.engine.requests.cancelAll(session);
    });

  // The canvas.

  get air(): AirEngine {
    return this.engine.air;
  }

  /**
   * Replaces the whole set of callbacks; whoever sets them last is the only one called.
   */
  setSessionToolCallbacks = (id: string, callbacks: ManagedSession['toolCallbacks']): void =>
    void this.withSession(id, (session) => (session.toolCallbacks = callbacks));

  // Flows and tasks.

  flowRunnerForWorkspace = (workspaceId: string) =>
    this.waitForInit().then(() => this.engine.runs.flowRunner(workspaceId));
  /**
   * Both runners are handed out only after the start has ended, when the sessions are known.
   * `invokeFlow` below goes to the runs without this wait.
   */
  taskRunnerForWorkspace = (workspaceId: string) =>
    this.waitForInit().then(() => this.engine.runs.taskRunner(workspaceId));
  invokeFlow = (workspaceId: string, request: FlowCallRequest) => this.engine.runs.invokeFlow(workspaceId, request);
  restSession = (id: string): void => this.withSession(id, (session) => this.engine.agents.rest(session));
  applyTaskLabel = (id: string, options?: { parentSessionId?: string }) =>
    applyTaskLabel(this.engine, id, options?.parentSessionId);
  /**
   * `onlyDraft` is the one difference from `bindExistingSessionToTask`. `createTask` counts on a
   * falsy answer when the session can't be adopted, and then makes a new one.
   */
  adoptGeneratedTaskOrchestrator = (id: string, taskSlug: string, settings?: TaskSettings) =>
    bindToTask(this.engine, id, taskSlug, settings, { onlyDraft: true });
  bindExistingSessionToTask = (id: string, taskSlug: string, settings?: TaskSettings) =>
    bindToTask(this.engine, id, taskSlug, settings);

  // Background work.

  killShell = (id: string, shellId: string) => this.engine.background.killShell(id, shellId);
  stopBackgroundTask = (id: string, taskId: string) => this.engine.background.stop(id, taskId);
  sessionHasLiveBackgroundTasks = (id: string) => this.withSession(id, hasLiveBackgroundTasks) ?? false;
  /**
   * An unknown id counts as a session without live work, so callers get an empty list and need no
   * check of their own.
   */
  getLiveBackgroundWork = (id: string) =>
    this.withSession(id, (session) => this.engine.background.getLive(session)) ?? [];
  getTaskOutput = (taskId: string) => this.engine.background.getOutput(taskId);
  onBackgroundTasksDrained = (listener: (sessionId: string) => void) =>
    this.engine.signals.on('backgroundDrained', listener);

  // What agents ask of the user.

  respondToPermission = (
    id: string,
    requestId: string,
    allowed: boolean,
    alwaysAllow: boolean,
    options?: PermissionResponseOptions | null,
  ) => this.engine.permissions.respond(id, requestId, allowed, alwaysAllow, options);
  getOpenPermissionRequests = (id: string) =>
    this.withSession(id, (session) => this.engine.permissions.getOpen(session)) ?? [];
  getOpenQuestion = (id: string) => this.withSession(id, (session) => this.engine.requests.getOpenQuestion(session));
  /**
   * Null and a missing value mean the same for both optional arguments: not cancelled, and no
   * particular request named.
   */
  answerQuestion = (id: string, answer: string, cancelled?: boolean | null, requestId?: string | null) =>
    answerQuestion(this.engine, id, answer, cancelled ?? false, requestId ?? undefined);
  acceptPlan = (id: string, _planPath?: string) => acceptPlan(this.engine, id);
  onSessionNeedsUser = (listener: (session: { id: string; workspace: Workspace }, status: NeedsUser) => void) =>
    this.engine.signals.on('needsUser', listener);

  respondToCredential = (id: string, requestId: string, response: CredentialResponse) =>
    respondToCredential(this.engine, id, requestId, response);
  completeAuthRequest = (id: string, result: SourceAuthResult) => completeAuthRequest(this.engine, id, result);

  getSessionPermissionModeState = (id: string) => this.withSession(id, reconcileMode) ?? null;
  setSessionPermissionMode = (id: string, mode: PermissionMode) =>
    this.change(id, (session) => {
      // The mode is set before the session is saved; the other way round, the old mode would be
      // stored.
      setMode(this.engine, session, mode);
      return this.engine.history.save(session);
    });

  setPendingPlanExecution = (id: string, planPath: string, draft: string) =>
    this.change(id, (session) => this.engine.requests.setPendingPlan(session, planPath, draft));
  markCompactionComplete = (id: string) =>
    this.change(id, (session) => this.engine.requests.markCompactionComplete(session));
  /**
   * The `await` has to stand inside the parentheses: a promise is never null or undefined, so
   * without it `??` could not turn the missing answer for an unknown id into false.
   */
  markPendingPlanExecutionDispatched = async (id: string): Promise<boolean> =>
    (await this.withSession(id, (session) => this.engine.requests.markPlanDispatched(session))) ?? false;
  clearPendingPlanExecution = (id: string) =>
    this.change(id, (session) => this.engine.requests.clearPendingPlan(session));
  getPendingPlanExecution = (id: string) =>
    this.withSession(id, (session) => this.engine.requests.getPendingPlan(session)) ?? null;

  // Connections.

  refreshConnectionRuntime = (slug: string) => this.engine.agents.refreshConnection(slug);
  reinitializeAuth = (connectionSlug?: string) => this.engine.agents.resetProcessAuth(connectionSlug);
  broadcastLlmConnectionsChanged = () => this.engine.watch.broadcastLlmConnectionsChanged();
}
