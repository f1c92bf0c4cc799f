import { existsSync } from 'node:fs';
import { say, tell } from '../i18n/say.ts';
import { DEFAULT_THINKING_LEVEL, normalizeThinkingLevel, type ThinkingLevel } from '../config/models/thinking.ts';
import { getSessionDataPath, getSessionPath, getSessionPlansPath } from '../sessions/paths.ts';
import { messageOf } from '../utils/message-of.ts';
import { tellEmptyAnswer } from './backend/empty-answer.ts';
import type { ToolResultEvent } from './backend/events.ts';
import type {
  AbortReason,
  AgentAttachment,
  AgentEvent,
  AgentHostCallbacks,
  AgentSource,
  BackendConfig,
  BrowserActionInfo,
  ChatOptions,
  LLMQueryRequest,
  LLMQueryResult,
  PendingSourceActivationRestart,
  PostInitResult,
  SpawnSessionHelp,
  SpawnSessionResult,
} from './backend/types.ts';
import type { WrittenMessage } from './backend/held-messages.ts';
import { ConfigWatcherManager } from './managers/config-watcher-manager.ts';
import type { PermissionMode } from '../permissions/mode-types.ts';
import { PathProcessor } from './conversation/path-processor.ts';
import { PermissionManager } from '../permissions/permission-manager.ts';
import { PrerequisiteManager } from './managers/prerequisite-manager.ts';
import { PromptBuilder } from './conversation/prompt-builder.ts';
import { tellToolCompletion } from './managers/session-tool-completion.ts';
import {
  buildRegenerateTitlePrompt,
  buildTitlePrompt,
  validateTitle,
  type TitleOptions,
} from './conversation/session-titles.ts';
import { SourceManager, sourceSlugOfTool } from './managers/source-manager.ts';
import { buildCallLlmRequest } from './session-tools/call-llm/request.ts';
import { TurnWords } from './conversation/turn-words.ts';
import { UsageTracker } from './conversation/usage-tracker.ts';
import { buildSpawnSessionHelp, toSpawnSessionRequest } from './session-tools/spawn-session-input.ts';
import { registerSession } from './session-registration.ts';
import type { ToolHookHost } from './tool-gate/check-context.ts';
import { ApprovedRuns } from './tool-gate/approved-runs.ts';
import { PermissionBridge } from './tool-gate/permission-bridge.ts';

/**
 * One session's agent, without the road to its model. A backend turns one user message into a stream of events;
 * everything that is the same on every backend lives here.
 */
export abstract class BaseAgent implements AgentHostCallbacks {
  /** Named in the error texts of `call_llm`. */
  protected abstract readonly backendName: string;

  onPermissionRequest: AgentHostCallbacks['onPermissionRequest'];
  onPermissionModeChange: AgentHostCallbacks['onPermissionModeChange'];
  onPlanSubmitted: AgentHostCallbacks['onPlanSubmitted'];
  onAuthRequest: AgentHostCallbacks['onAuthRequest'];
  onQuestionAsked: AgentHostCallbacks['onQuestionAsked'];
  onSpawnSession: AgentHostCallbacks['onSpawnSession'];
  onSourceActivationRequest: AgentHostCallbacks['onSourceActivationRequest'];
  onDebug: AgentHostCallbacks['onDebug'];
  onUsageUpdate: AgentHostCallbacks['onUsageUpdate'];
  onBackgroundEvent: AgentHostCallbacks['onBackgroundEvent'];
  onSourceChange: AgentHostCallbacks['onSourceChange'];
  onSourcesListChange: AgentHostCallbacks['onSourcesListChange'];
  onConfigValidationError: AgentHostCallbacks['onConfigValidationError'];
  onBackendAuthRequired: AgentHostCallbacks['onBackendAuthRequired'];

  protected readonly config: BackendConfig;
  protected workingDirectory: string;
  protected readonly _sessionId: string;
  protected _model: string;
  protected _thinkingLevel: ThinkingLevel;
  readonly permissionManager: PermissionManager;
  readonly sourceManager: SourceManager;
  readonly promptBuilder: PromptBuilder;
  readonly pathProcessor = new PathProcessor();
  readonly usageTracker: UsageTracker;
  readonly prerequisiteManager: PrerequisiteManager;
  protected readonly permissions: PermissionBridge;
  protected readonly approvedRuns: ApprovedRuns;
  protected readonly unregister: () => void;
  readonly #words: TurnWords;
  #configWatcher: ConfigWatcherManager | null = null;
  #pendingRestart: PendingSourceActivationRestart | null = null;

  constructor(config: BackendConfig, defaultModel: string, contextWindow?: number) {
    const { workspace, session } = config;
    this.config = config;
    this.workingDirectory = session?.workingDirectory ?? workspace.rootPath ?? process.cwd();
    this._sessionId = session?.id ?? `agent-${Date.now()}`;
    this._model = config.model ?? defaultModel;
    this._thinkingLevel = normalizeThinkingLevel(config.thinkingLevel) ?? DEFAULT_THINKING_LEVEL;
    const debug = (message: string) => this.debug(message);
    this.#words = new TurnWords(config, () => this.workingDirectory, debug);
    this.permissionManager = new PermissionManager({
      workspaceId: workspace.id,
      sessionId: this._sessionId,
      workingDirectory: this.workingDirectory,
      plansFolderPath: getSessionPlansPath(workspace.rootPath, this._sessionId),
      dataFolderPath: getSessionDataPath(workspace.rootPath, this._sessionId),
    });
    this.sourceManager = new SourceManager({ onDebug: debug, pool: config.mcpPool });
    this.promptBuilder = new PromptBuilder({
      workspace,
      session,
      debugMode: config.debugMode,
      systemPromptPreset: config.systemPromptPreset,
      isHeadless: config.isHeadless,
    });
    this.usageTracker = new UsageTracker({
      contextWindow,
      onUsageUpdate: (update) => this.onUsageUpdate?.(update),
      onDebug: debug,
    });
    this.prerequisiteManager = new PrerequisiteManager(workspace.rootPath, debug);
    this.permissions = new PermissionBridge({
      permissionManager: this.permissionManager,
      getHandler: () => this.onPermissionRequest,
      debug,
    });
    this.approvedRuns = new ApprovedRuns((...change) => this.permissions.showChange(...change));
    this.unregister = registerSession(this._sessionId, config, this);
  }

  // What every backend provides.

  protected abstract chatImpl(
    message: string,
    attachments?: AgentAttachment[],
    options?: ChatOptions,
  ): AsyncGenerator<AgentEvent>;
  /** Ends a running turn at once. */
  abstract forceAbort(reason?: AbortReason): void;
  abstract isProcessing(): boolean;
  abstract runMiniCompletion(prompt: string): Promise<string | null>;
  abstract queryLlm(request: LLMQueryRequest): Promise<LLMQueryResult>;

  // What some backends provide. Where one is absent, the engine does without.

  /** Steers the running turn; false when the message has to become a turn of its own. */
  redirect?(message: string): boolean;
  /** Gives back what `redirect` took and the model has not read yet. */
  takeSteering?(): string | undefined;
  disposeForRestart?(): void | Promise<void>;
  /** True when the live runtime took the change. */
  updateRuntimeConfig?(update: Record<string, unknown>): boolean | Promise<boolean>;
  stopTask?(taskId: string): Promise<void>;
  /** Ends all of them at once. Ended one by one, each would set the agent to work again. */
  stopSubagents?(): void;
  /** Starts the process behind the agent ahead of its next turn. */
  startProcess?(): Promise<void>;
  /** Ends the process behind an agent at rest, unless it has background work; the next turn starts another. */
  releaseIdleProcess?(): void;
  getSdkSlashCommands?(): string[];
  getSdkSkills?(): string[];
  ensureBranchReady?(): Promise<void>;
  /** The file in which the backend keeps the conversation. */
  protected storedConversation?(): Promise<string | undefined>;
  protected validateCallLlmModel?(model: string): string | undefined;

  async postInit(): Promise<PostInitResult> {
    return { authInjected: true };
  }

  abort(): void {
    this.forceAbort();
  }

  /** Stops the turn because control passes to the user; nothing failed. */
  interruptForHandoff(reason: AbortReason): void {
    this.forceAbort(reason);
  }

  // Turns.

  async *chat(message: string, attachments?: AgentAttachment[], options: ChatOptions = {}): AsyncGenerator<AgentEvent> {
    const read = this.#words.read(message, options);
    const { missingSkills, skillPaths } = read;
    if (missingSkills.length > 0) {
      yield {
        type: 'error',
        ...tell({ message: say('engine.turn.skillsNotFound', { names: missingSkills.join(', ') }) }),
      };
      yield { type: 'complete' };
      return;
    }
    if (skillPaths.size > 0) this.prerequisiteManager.registerSkillPrerequisites([...skillPaths.values()]);
    // Left by a turn that was stopped before its tool's result came; it would cut this one short.
    if (!options.isRetry) this.#pendingRestart = null;
    const words = this.#words.begin(message, read, options);
    try {
      const events = this.followRuns(this.chatImpl(words, options.isHeld ? undefined : attachments, options));
      yield* options.isHidden ? events : tellEmptyAnswer(events);
    } finally {
      this.#words.end(options);
    }
  }

  protected async *followRuns(events: AsyncIterable<AgentEvent>): AsyncGenerator<AgentEvent> {
    try {
      for await (const event of events) {
        this.approvedRuns.follow(event);
        yield event;
      }
    } finally {
      this.approvedRuns.endTurn();
    }
  }

  findHeldMessages(messages: WrittenMessage[]): Promise<Set<WrittenMessage>> {
    return this.#words.findHeld(messages, this.storedConversation?.bind(this));
  }

  buildRecoveryContext(): string | null {
    return this.#words.recoveryContext;
  }

  getCurrentTurnUserMessage(): string | null {
    return this.#words.current;
  }

  setPendingSourceActivationRestart(pending: PendingSourceActivationRestart): void {
    if (this.#pendingRestart) {
      const { sourceSlug } = this.#pendingRestart;
      this.debug(`source-activation restart already pending for ${sourceSlug}, ignoring ${pending.sourceSlug}`);
      return;
    }
    this.#pendingRestart = pending;
  }

  consumePendingSourceActivationRestart(): PendingSourceActivationRestart | null {
    const pending = this.#pendingRestart;
    this.#pendingRestart = null;
    return pending;
  }

  /**
   * A call that failed since its source is off switches it on, and the message runs again with its tools. Gives the
   * result as the chat shows it. Calls beside the first one have failed for the same reason.
   */
  protected async activateSourceOf(result: ToolResultEvent, activated: string | null): Promise<ToolResultEvent> {
    if (!result.isError || result.setback) return result;
    const found = this.sourceManager.detectInactiveSourceToolError(result.toolName, result.result);
    const userMessage = this.getCurrentTurnUserMessage();
    if (found && userMessage && (await this.onSourceActivationRequest?.(found.sourceSlug)))
      this.setPendingSourceActivationRestart({ sourceSlug: found.sourceSlug, userMessage });
    else if (found || !activated || sourceSlugOfTool(result.toolName) !== activated) return result;
    return { ...result, setback: 'activated' };
  }

  /** Forgets the backend's own session. */
  clearSessionForRecovery(): void {
    this.config.onSdkSessionIdCleared?.();
  }

  /** The model has forgotten which guides it has read, and what it was told of the sources. */
  resetPrerequisiteState(): void {
    this.prerequisiteManager.resetReadState();
    this.sourceManager.resetSeenSources();
  }

  // Questions to the user.

  respondToPermission(requestId: string, allowed: boolean, alwaysAllow = false): void {
    this.permissions.respondToPermission(requestId, allowed, alwaysAllow);
  }

  /** False at once where nobody can be asked. */
  requestBrowserActionConfirmation(info: BrowserActionInfo): Promise<boolean> {
    return this.permissions.requestBrowserActionConfirmation(info);
  }

  protected toolHookHost(): ToolHookHost {
    const { workspace, session, automationSystem, onImageResize, onFileRead } = this.config;
    return {
      sessionId: this._sessionId,
      session,
      workspace,
      workingDirectory: this.workingDirectory,
      sourceManager: this.sourceManager,
      permissionManager: this.permissionManager,
      prerequisiteManager: this.prerequisiteManager,
      permissions: this.permissions,
      approvedRuns: this.approvedRuns,
      automations: automationSystem,
      onImageResize,
      onFileRead,
      onSourceActivationRequest: this.onSourceActivationRequest,
      emitAutomationEvent: (event, input) => this.emitAutomationEvent(event, input),
      debug: (message) => this.debug(message),
    };
  }

  // Settings.

  getModel(): string {
    return this._model;
  }

  setModel(model: string): void {
    this._model = model;
  }

  getThinkingLevel(): ThinkingLevel {
    return this._thinkingLevel;
  }

  setThinkingLevel(level: ThinkingLevel): void {
    this._thinkingLevel = normalizeThinkingLevel(level) ?? DEFAULT_THINKING_LEVEL;
  }

  setPermissionMode(mode: PermissionMode): void {
    this.permissionManager.setPermissionMode(mode);
  }

  isInSafeMode(): boolean {
    return this.permissionManager.getPermissionMode() === 'safe';
  }

  updateWorkingDirectory(path: string): void {
    this.workingDirectory = path;
    if (this.config.session) this.config.session.workingDirectory = path;
    this.permissionManager.updateWorkingDirectory(path);
  }

  /**
   * The folder that the model is told. Where none was chosen, it is the chat's own: in the workspace's "rm -r *" would
   * take every chat. For the same reason no other stands in for a chosen one that has gone.
   */
  protected get shellFolder(): string {
    const { workspace, session } = this.config;
    const own = getSessionPath(workspace.rootPath, this._sessionId);
    return session?.workingDirectory || (existsSync(own) ? own : workspace.rootPath);
  }

  /** Only before the backend's first turn: a session can be resumed only where it ran. */
  updateSdkCwd(path: string): void {
    if (this.config.session) this.config.session.sdkCwd = path;
  }

  // Sources.

  setAllSources(sources: AgentSource[]): void {
    this.sourceManager.setAllSources(sources);
  }

  async setSourceServers(
    mcpServers: Record<string, unknown>,
    apiServers: Record<string, unknown>,
    intendedSlugs?: string[],
  ): Promise<void> {
    this.sourceManager.updateActiveState(Object.keys(mcpServers), Object.keys(apiServers), intendedSlugs);
    try {
      await this.config.mcpPool?.sync(mcpServers, apiServers);
    } catch (error) {
      this.debug(`Failed to sync MCP pool: ${messageOf(error)}`);
    }
  }

  /** The model is introduced to the source again. */
  markSourceUnseen(slug: string): void {
    this.sourceManager.markSourceUnseen(slug);
  }

  getSummarizeCallback(): (prompt: string) => Promise<string | null> {
    return (prompt) => this.runMiniCompletion(prompt);
  }

  // Session tools.

  /** For tools that ran in another process, where the session's callbacks can't be reached. */
  handleSessionMcpToolCompletion(toolName: string, args: Record<string, unknown>): void {
    const session = { id: this.config.session?.id ?? '', sources: this.sourceManager.getAllSources() };
    void tellToolCompletion(this, session, toolName, args);
  }

  async preExecuteCallLlm(input: Record<string, unknown>): Promise<LLMQueryResult> {
    const { backendName, sessionPath } = this;
    const validateModel = this.validateCallLlmModel?.bind(this);
    return this.queryLlm(await buildCallLlmRequest(input, { backendName, sessionPath, validateModel }));
  }

  async preExecuteSpawnSession(input: Record<string, unknown>): Promise<SpawnSessionResult | SpawnSessionHelp> {
    if (input.help) return this.getSpawnSessionHelp();
    const request = toSpawnSessionRequest(input, this.shellFolder);
    if (!this.onSpawnSession) throw new Error('spawn_session is not available in this context.');
    return this.onSpawnSession(request);
  }

  getSpawnSessionHelp(): SpawnSessionHelp {
    return buildSpawnSessionHelp(this.sourceManager, this.permissionManager.getPermissionMode());
  }

  // Configuration, automations, titles, end.

  startConfigWatcher(): void {
    if (this.#configWatcher) return;
    if (this.config.skipConfigWatcher) {
      this.debug('Config watching skipped (managed by server)');
      return;
    }
    const { workspace, isHeadless } = this.config;
    this.#configWatcher = new ConfigWatcherManager(
      { workspaceRootPath: workspace.rootPath, isHeadless, onDebug: (message) => this.debug(message) },
      {
        onSourceChange: (slug, source) => this.onSourceChange?.(slug, source),
        onSourcesListChange: (sources) => this.onSourcesListChange?.(sources),
        onValidationError: (file, errors) => this.onConfigValidationError?.(file, errors),
      },
    );
    this.#configWatcher.start();
  }

  stopConfigWatcher(): void {
    this.#configWatcher?.stop();
    this.#configWatcher = null;
  }

  /** Never fails: automations don't break a turn. */
  async emitAutomationEvent(event: string, input: Record<string, unknown>, signal?: AbortSignal): Promise<void> {
    const { id: sessionId, name: sessionName } = this.config.session ?? {};
    const context = { sessionId, sessionName, isFromUser: event === 'UserPromptSubmit' && this.#words.isFromUser };
    try {
      const named = { hook_event_name: event, ...input };
      await this.config.automationSystem?.executeAgentEvent(event, named, signal, context);
    } catch (error) {
      this.debug(`Automation event ${event} failed: ${String(error)}`);
    }
  }

  generateTitle(message: string, options?: TitleOptions): Promise<string | null> {
    return this.#askForTitle('generateTitle', buildTitlePrompt(message, options));
  }

  regenerateTitle(
    userMessages: string[],
    lastAssistantResponse: string,
    options?: TitleOptions,
  ): Promise<string | null> {
    return this.#askForTitle(
      'regenerateTitle',
      buildRegenerateTitlePrompt(userMessages, lastAssistantResponse, options),
    );
  }

  async #askForTitle(operation: string, prompt: string): Promise<string | null> {
    try {
      return validateTitle(await this.runMiniCompletion(prompt));
    } catch (error) {
      this.debug(`[${operation}] Failed: ${String(error)}`);
      return null;
    }
  }

  protected get sessionPath(): string {
    return getSessionPath(this.config.workspace.rootPath, this._sessionId);
  }

  protected debug(message: string): void {
    this.onDebug?.(message);
  }

  destroy(): void {
    this.unregister();
    this.stopConfigWatcher();
    this.approvedRuns.dispose();
    this.permissionManager.clearWhitelists();
    this.sourceManager.resetSeenSources();
    this.usageTracker.reset();
    this.config.mcpPool?.disconnectAll().catch((error: unknown) => {
      this.debug(`Failed to disconnect MCP pool: ${messageOf(error)}`);
    });
    this.debug('Base agent destroyed');
  }

  dispose(): void {
    this.destroy();
  }
}
