import type { StoredAttachment } from '@velto/core/index';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { ExternalEventInput } from '@velto/shared/automations/events';
import type { AgentAttachment } from '@velto/shared/agent/backend/types';
import {
  migrateLegacyCredentials,
  migrateLegacyLlmConnectionsConfig,
  migrateOrphanedDefaultConnections,
} from '@velto/shared/config/llm/migrations';
import { getWorkspaces, separateSecrets } from '@velto/shared/config/workspaces';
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
import type { LoadedSource } from '@velto/shared/sources/types';
import type { AirEngine } from './air-engine.ts';
import type { FlowCallRequest } from '../flows/invoke-flow.ts';
import { offerToTools } from '../sessions/agent-services/session-tools.ts';
import { startPrompt } from '../sessions/automations/prompt-runs.ts';
import type { AutomationBinder, PromptAutomationInput } from '../sessions/automations/prompt-sessions.ts';
import { hasLiveBackgroundTasks } from '../sessions/background/background-tasks.ts';
import type { PaneServer } from '../sessions/browser/remote-panes.ts';
import type { BrowserPaneHost } from '../sessions/browser/types.ts';
import { lastFailure, lastFinalReply } from '../sessions/records/message-records.ts';
import { reconcileMode } from '../sessions/records/permission-mode.ts';
import { activeSessionsInfo, workingFoldersOf } from '../sessions/records/session-queries.ts';
import { getWithEnd, getWithMessages, listSessions, toSession } from '../sessions/records/session-views.ts';
import { discoverDiskSlashCommands, slashCommandsOf } from '../sessions/records/slash-commands.ts';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import type { StopOptions } from '../sessions/turns/interruptions.ts';
import type { ManagedSession } from '../sessions/types.ts';
import type { TaskSettings } from '../tasks/task-sessions.ts';
import type { EventSink } from '../transport/types.ts';
import type { ExternalSubscriptionManager } from '../triggers/subscription-manager.ts';
import { type AutomationFlowCall, invokeAutomationFlow } from './automation-runs.ts';
import { createEngines, type Engines, type SessionManagerOptions } from './create-engines.ts';
import { InitGate } from './init-gate.ts';
import { SessionCommands } from './session-commands.ts';
import { type Messaging, messagingServices } from './tool-services.ts';

/**
 * Owns every session of every workspace. Each concern has a module of its own; this class is the door to them,
 * and where an id that a client sent becomes a session. An unknown id changes nothing.
 */
export class SessionManager extends SessionCommands implements SessionHost {
  protected readonly engine: Engines;
  #isReadingSessions = false;
  readonly #initGate = new InitGate();
  #subscriptions?: ExternalSubscriptionManager;

  constructor(options: SessionManagerOptions = {}) {
    super();
    this.engine = createEngines(options, this);
  }

  // Start and end.

  setEventSink(sink: EventSink): void {
    this.engine.events.setSink(sink);
  }

  setBrowserPaneManager(host: BrowserPaneHost): void {
    this.engine.browser.host = host;
  }

  /** Without browser windows of its own the engine asks this server's clients for theirs. */
  setRpcServer(server: PaneServer): void {
    this.engine.browser.server = server;
  }

  pinBrowserHostClient(sessionId: string, clientId: string): void {
    this.withSession(sessionId, () => this.engine.browser.pinClient(sessionId, clientId));
  }

  async initialize(): Promise<void> {
    await this.beginInitializing();
    await this.waitForInit();
  }

  /** Ends when the settings can be used. The sessions are read afterwards, so a window can load meanwhile. */
  async beginInitializing(): Promise<void> {
    try {
      migrateLegacyLlmConnectionsConfig();
      migrateOrphanedDefaultConnections();
      await migrateLegacyCredentials();
      // They can be used as they are, and the next start tries again.
      await separateSecrets().catch((error: unknown) => sessionLogger().error('Secrets stay shared:', error));
    } catch (error) {
      this.#initGate.markFailed(error);
      throw error;
    }
    this.#loadSessions().catch((error: unknown) => {
      sessionLogger().error('The sessions could not be loaded:', error);
      this.#initGate.markFailed(error);
    });
  }

  async #loadSessions(): Promise<void> {
    this.#isReadingSessions = true;
    const listings = await this.engine.lifecycle.readFromDisk().finally(() => (this.#isReadingSessions = false));
    for (const { rootPath, id } of getWorkspaces()) this.setupConfigWatcher(rootPath, id);
    this.engine.lifecycle.load(listings);
    this.engine.agents.startWatch();
    this.#initGate.markReady();
  }

  waitForInit(): Promise<void> {
    return this.#initGate.wait();
  }

  setupConfigWatcher(rootPath: string, workspaceId: string): void {
    // No automation runs before its sessions are known; all workspaces are set up when they are.
    if (this.#isReadingSessions || isWorkspaceAway(rootPath)) return;
    this.engine.watch.setup(rootPath, workspaceId);
    this.engine.automations.open(rootPath, workspaceId);
  }

  notifyConfigFileChange(rootPath: string, relativePath: string): void {
    this.engine.watch.notifyFileChange(rootPath, relativePath);
  }

  flushSession = (sessionId: string): Promise<void> => this.engine.history.flush(sessionId);
  saveAllSessions = (): Promise<boolean> => this.engine.history.saveAll();
  flushAllSessions = (): Promise<void> => this.engine.history.flushAll();

  /** After the last flush. Agents end with the process, or by `stopAgents` where it lives on. */
  cleanup(): void {
    this.engine.runs.dispose();
    this.engine.automations.dispose();
    const { watch, agents, events, permissions, history } = this.engine;
    agents.stopWatch();
    for (const concern of [watch, events, permissions, history]) concern.dispose();
  }

  async stopAgents(): Promise<void> {
    this.engine.runs.dispose();
    // Agents that end raise events, which must start no new sessions now.
    this.engine.automations.dispose();
    const { sessions, agents, inbox, waiting } = this.engine;
    this.engine.air.close();
    inbox.close();
    for (const session of sessions.values()) waiting.settleSteering(session);
    // That their agents end now is no failure to be told of.
    for (const session of sessions.values()) session.stopRequested ||= session.isProcessing;
    await Promise.all([...sessions.values()].map((session) => agents.dispose(session, 'shutdown')));
  }

  // Workspaces.

  getWorkspaces = (): Workspace[] => getWorkspaces();
  /** Without those of other servers: only a window of this machine would be led there, others find an empty folder. */
  getWorkspacesInfo = () =>
    getWorkspaces().flatMap(({ id, name, slug, remoteServer }) => (remoteServer ? [] : { id, name, slug }));

  getActiveSessionCount(workspaceId: string): number {
    return [...this.engine.sessions.values()].filter(
      ({ workspace, isProcessing }) => workspace.id === workspaceId && isProcessing,
    ).length;
  }

  getActiveSessionsInfo = () => activeSessionsInfo(this.engine.sessions.values());

  /** A workspace that was added after the start, with the sessions that its folder may already hold. */
  openWorkspace(workspace: Workspace): void {
    this.setupConfigWatcher(workspace.rootPath, workspace.id);
    this.engine.lifecycle.loadNewWorkspace(workspace);
  }

  /** Reads the sessions that could not be read at the start. Throws while they still can't be. */
  catchUpWorkspace(workspaceId: string): void {
    if (!this.engine.lifecycle.unread.has(workspaceId)) return;
    const workspace = getWorkspaces().find(({ id }) => id === workspaceId);
    if (workspace && !isWorkspaceAway(workspace.rootPath)) this.openWorkspace(workspace);
  }

  closeWorkspace = (workspaceId: string) => this.engine.lifecycle.closeWorkspace(workspaceId);

  // Automations.

  getWorkspaceAutomationSummary = (workspaceId: string) => this.engine.automations.getSummary(workspaceId);
  executePromptAutomation = (input: PromptAutomationInput) =>
    input.waitForCompletion === false ? startPrompt(this.engine, input) : this.engine.prompts.execute(input);
  invokeAutomationFlow = (workspaceId: string, call: AutomationFlowCall) =>
    invokeAutomationFlow(this.engine, workspaceId, call);
  emitExternalEvent = (workspaceId: string, input: ExternalEventInput) =>
    this.engine.automations.emitExternalEvent(workspaceId, input);
  reloadExternalSubscriptions = (workspaceId: string) => this.engine.automations.reloadSubscriptions(workspaceId);
  getExternalSubscriptionStatuses = (workspaceId: string) => this.#subscriptions?.getStatuses(workspaceId) ?? [];

  /** Before `initialize`. */
  setExternalSubscriptions(subscriptions: ExternalSubscriptionManager): void {
    this.#subscriptions = subscriptions;
    this.engine.automations.subscriptions = subscriptions;
  }

  setAutomationBinder(binder: AutomationBinder): void {
    this.engine.prompts.binder = binder;
  }

  setMessagingRegistry(registry: Messaging): void {
    this.engine.signals.on('agentBuilt', (session) => offerToTools(session.id, messagingServices(registry, session)));
  }

  // Sessions.

  async createSession(
    workspaceId: string,
    options?: CreateSessionOptions,
    behaviour?: { emitCreatedEvent?: boolean },
  ): Promise<Session> {
    const session = await this.engine.lifecycle.create(workspaceId, options, behaviour);
    if (!options?.applyTaskLabel) return session;
    await this.applyTaskLabel(session.id, options).catch((error: unknown) =>
      sessionLogger().warn(`Session ${session.id} got no task label:`, error),
    );
    return this.withSession(session.id, (managed) => toSession(managed)) ?? session;
  }
  deleteSession = (sessionId: string) => this.engine.lifecycle.delete(sessionId);
  warmSession = (sessionId: string) => this.engine.agents.warm(sessionId);
  preloadAgents = () => this.engine.agents.preload();
  /** What waited over a restart goes on once a window opens the chat; for one that none may ever open. */
  async goOnUnseen(sessionId: string): Promise<void> {
    if (this.engine.sessions.get(sessionId)?.isTurnRunning) await this.getSession(sessionId);
  }

  expectMessage = (sessionId: string) => this.engine.agents.expectMessage(sessionId);

  /** Without messages; hidden and archived sessions are among them. */
  getSessions(workspaceId?: string, openIds?: readonly string[]): Session[] {
    return listSessions(this.engine, workspaceId, openIds);
  }

  /** With the messages of a running turn as far as they exist. */
  async getSession(sessionId: string): Promise<Session | null> {
    return getWithMessages(this.engine, sessionId);
  }

  getSessionEnd = (sessionId: string, count: number) => getWithEnd(this.engine, sessionId, count);
  getSessionPath = (sessionId: string): string | null =>
    this.withSession(sessionId, ({ workspace, id }) => getSessionPath(workspace.rootPath, id)) ?? null;
  getSessionWorkspace = (sessionId: string) => this.withSession(sessionId, ({ workspace }) => workspace);
  getSessionWorkingDirectory = (sessionId: string) =>
    this.withSession(sessionId, (session) => session.workingDirectory);
  getSessionProjectId = (sessionId: string) => this.withSession(sessionId, ({ projectId }) => projectId);
  getWorkingFolders = (workspaceId: string) => workingFoldersOf(this.engine.sessions.values(), workspaceId);
  isSessionHidden = (sessionId: string) => this.withSession(sessionId, ({ hidden }) => hidden) ?? false;
  getSessionModel = (sessionId: string) => this.withSession(sessionId, ({ model }) => model);
  getSessionFinalText = (sessionId: string) =>
    this.withSession(sessionId, ({ messages }) => lastFinalReply(messages)?.content);

  getSessionLastError = (sessionId: string) => this.withSession(sessionId, ({ messages }) => lastFailure(messages));

  getSessionSlashCommands = (sessionId: string) => slashCommandsOf(this.engine.sessions.get(sessionId));
  getWorkspaceSlashCommands = () => discoverDiskSlashCommands();

  // Turns.

  /**
   * Settles when the message is queued or its turn has ended. `onAck` is called once, with the id of the stored
   * message, before the agent starts.
   */
  sendMessage(
    sessionId: string,
    message: string,
    attachments?: AgentAttachment[] | null,
    storedAttachments?: StoredAttachment[] | null,
    options?: SendMessageOptions | null,
    onAck?: (messageId: string) => void,
  ): Promise<void> {
    return this.engine.inbox.send(sessionId, {
      message,
      attachments: attachments?.length ? attachments : undefined,
      storedAttachments: storedAttachments?.length ? storedAttachments : undefined,
      options: options ?? undefined,
      onAck,
    });
  }

  cancelProcessing = (sessionId: string, silent = false, options?: StopOptions) =>
    this.engine.interruptions.cancelProcessing(sessionId, silent, options);
  onSessionComplete = (listener: (event: SessionCompleteEvent) => void, askedSessionId?: string) =>
    this.engine.completion.add(listener, askedSessionId);
  isAwaitingAuth = (sessionId: string) => this.engine.sessions.get(sessionId)?.pendingAuthRequest !== undefined;
  isAwaitingAnswer = (sessionId: string) => this.getOpenQuestion(sessionId) !== undefined;
  isAwaitingSourceActivation = (sessionId: string) =>
    this.engine.sessions.get(sessionId)?.autoRetryPending?.committed === false;
  isAwaitingPlan = (sessionId: string) =>
    this.withSession(sessionId, (session) => this.engine.requests.isAwaitingPlan(session)) ?? false;
  getLastPlan = (sessionId: string) =>
    this.withSession(sessionId, (session) => this.engine.requests.getLastPlan(session));
  getWorkAfterPause = (sessionId: string) =>
    this.withSession(sessionId, (session) => this.engine.requests.getWorkAfterPause(session));
  passOnWaiting = (sessionId: string): void =>
    this.withSession(sessionId, (session) => this.engine.waiting.passOnWaiting(session));
  cancelOpenRequests = async (sessionId: string): Promise<void> =>
    this.withSession(sessionId, (session) => {
      this.engine.history.ensureLoaded(session);
      this.engine.requests.cancelAll(session);
    });

  // The canvas.

  get air(): AirEngine {
    return this.engine.air;
  }

  setSessionToolCallbacks(sessionId: string, callbacks: ManagedSession['toolCallbacks']): void {
    this.withSession(sessionId, (session) => (session.toolCallbacks = callbacks));
  }

  // Flows and tasks.

  async flowRunnerForWorkspace(workspaceId: string) {
    await this.waitForInit();
    return this.engine.runs.flowRunner(workspaceId);
  }
  getActiveFlowRuns = (workspaceId: string) => this.engine.runs.getActiveFlowRuns(workspaceId);
  async taskRunnerForWorkspace(workspaceId: string) {
    await this.waitForInit();
    return this.engine.runs.taskRunner(workspaceId);
  }
  invokeFlow = (workspaceId: string, request: FlowCallRequest) => this.engine.runs.invokeFlow(workspaceId, request);
  restSession = (sessionId: string): void => this.withSession(sessionId, (session) => this.engine.agents.rest(session));
  applyTaskLabel = (sessionId: string, options?: { parentSessionId?: string }) =>
    this.engine.taskSessions.applyLabel(sessionId, options?.parentSessionId);
  adoptGeneratedTaskOrchestrator = (sessionId: string, taskSlug: string, settings?: TaskSettings) =>
    this.engine.taskSessions.bind(sessionId, taskSlug, settings, { onlyDraft: true });
  bindExistingSessionToTask = (sessionId: string, taskSlug: string, settings?: TaskSettings) =>
    this.engine.taskSessions.bind(sessionId, taskSlug, settings);

  // Background work.

  killShell = (sessionId: string, shellId: string) => this.engine.background.killShell(sessionId, shellId);
  stopBackgroundTask = (sessionId: string, taskId: string) => this.engine.background.stop(sessionId, taskId);
  sessionHasLiveBackgroundTasks = (sessionId: string) => this.withSession(sessionId, hasLiveBackgroundTasks) ?? false;
  getLiveBackgroundWork = (sessionId: string) =>
    this.withSession(sessionId, (session) => this.engine.background.getLive(session)) ?? [];
  getTaskOutput = (taskId: string) => this.engine.background.getOutput(taskId);
  onBackgroundTasksDrained = (listener: (sessionId: string) => void) =>
    this.engine.signals.on('backgroundDrained', listener);

  // What agents ask of the user.

  respondToPermission = (
    sessionId: string,
    requestId: string,
    allowed: boolean,
    alwaysAllow: boolean,
    options?: PermissionResponseOptions | null,
  ) => this.engine.permissions.respond(sessionId, requestId, allowed, alwaysAllow, options);
  getOpenPermissionRequests = (sessionId: string) =>
    this.withSession(sessionId, (session) => this.engine.permissions.getOpen(session)) ?? [];
  getOpenQuestion = (sessionId: string) =>
    this.withSession(sessionId, (session) => this.engine.requests.getOpenQuestion(session));
  answerQuestion = (sessionId: string, answer: string, cancelled?: boolean | null, requestId?: string | null) =>
    this.engine.handOffs.answerQuestion(sessionId, answer, cancelled ?? false, requestId ?? undefined);
  acceptPlan = (sessionId: string, _planPath?: string) => this.engine.handOffs.acceptPlan(sessionId);
  onSessionNeedsUser = (listener: (session: { id: string; workspace: Workspace }, status: NeedsUser) => void) =>
    this.engine.signals.on('needsUser', listener);

  respondToCredential = (sessionId: string, requestId: string, response: CredentialResponse) =>
    this.engine.auth.respond(sessionId, requestId, response);
  requireUnchangedSource = (sessionId: string, requestId: string, source: LoadedSource) =>
    this.engine.auth.requireUnchanged(sessionId, requestId, source);
  completeAuthRequest = (sessionId: string, result: SourceAuthResult) => this.engine.auth.complete(sessionId, result);

  getSessionPermissionModeState = (sessionId: string) => this.withSession(sessionId, reconcileMode) ?? null;
  async setSessionPermissionMode(sessionId: string, mode: PermissionMode): Promise<void> {
    await this.withSession(sessionId, (session) => {
      this.engine.modes.set(session, mode);
      return this.engine.history.save(session);
    });
  }

  async setPendingPlanExecution(sessionId: string, planPath: string, draft: string): Promise<void> {
    await this.withSession(sessionId, (session) => this.engine.requests.setPendingPlan(session, planPath, draft));
  }
  async markCompactionComplete(sessionId: string): Promise<void> {
    await this.withSession(sessionId, (session) => this.engine.requests.markCompactionComplete(session));
  }
  async markPendingPlanExecutionDispatched(sessionId: string): Promise<boolean> {
    return (await this.withSession(sessionId, (session) => this.engine.requests.markPlanDispatched(session))) ?? false;
  }
  async clearPendingPlanExecution(sessionId: string): Promise<void> {
    await this.withSession(sessionId, (session) => this.engine.requests.clearPendingPlan(session));
  }
  getPendingPlanExecution = (sessionId: string) =>
    this.withSession(sessionId, (session) => this.engine.requests.getPendingPlan(session)) ?? null;

  // Connections.

  refreshConnectionRuntime = (slug: string) => this.engine.agents.refreshConnection(slug);
  reinitializeAuth = (connectionSlug?: string) => this.engine.agents.resetProcessAuth(connectionSlug);
  broadcastLlmConnectionsChanged = () => this.engine.watch.broadcastLlmConnectionsChanged();
}
