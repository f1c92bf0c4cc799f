import { getSessionPath } from '../../../sessions/paths.ts';
import { HOST_MANAGED } from '../../../config/llm/auth-env.ts';
import type { ThinkingLevel } from '../../../config/models/thinking.ts';
import type { AgentEvent, BackendConfig, BackgroundEvent } from '../../backend/types.ts';
import { debug } from '../../../utils/debug.ts';
import { connectionSettings, type ClaudeAuth } from './auth.ts';
import { firstDirectory, type BranchFork } from '../turn/branch.ts';
import { withheldNames } from '../turn/commands.ts';
import { taskCompletion } from '../turn/event-adapter.ts';
import { memoryNotice } from '../turn/memory-notice.ts';
import { getDefaultOptions } from '../options.ts';
import { endOfLastProcess, noteEndingProcess } from './ending-processes.ts';
import { PersistentQuery } from './persistent-query.ts';
import { FIXED_OPTIONS, buildFixedSettings, optionsKey } from './query-options.ts';
import type { SDKMessage, SDKResultMessage, SdkQueryOptions, SDKUserMessage, SlashCommand } from '../sdk-types.ts';
import { createSourceProxyServers } from '../source-proxy.ts';
import { StderrLog } from './stderr-log.ts';
import { findConversationFile, setAsideWithGap } from './stored-conversation.ts';
import { resolveClaudeThinkingOptions } from './thinking.ts';
import { daysToKeepConversations } from '../user-config.ts';

interface ConversationHost {
  config: BackendConfig;
  auth: ClaudeAuth;
  /** As they are for the next turn. */
  getSettings(): { model: string; thinkingLevel: ThinkingLevel };
  getSystemPrompt(): Promise<string>;
  getToolGate(): Pick<SdkQueryOptions, 'hooks' | 'canUseTool'>;
  getSessionServers(): NonNullable<SdkQueryOptions['mcpServers']>;
  onNewProcess(): void;
  onSessionId(id: string): void;
  /** What a sub-agent's message says and does; nothing for any other. */
  subagentSteps(message: SDKMessage): AgentEvent[];
  onBackgroundEvent(event: BackgroundEvent): void;
  onStopped(result: SDKResultMessage): void;
}

/** One conversation with the SDK: the process that serves it now and what the next one needs to continue it. */
export class ClaudeConversation {
  readonly #host: ConversationHost;
  readonly #stderr = new StderrLog();
  #query: PersistentQuery | null = null;
  #queryKey = '';
  /** Of the last process, which can't be given another folder or token. */
  #startOptions: SdkQueryOptions = {};
  #stopped: Promise<void> = Promise.resolve();
  #isClosed = false;
  #cutOffHelpers = new Set<string>();
  readonly withheldCommands = new Set<string>();
  /** By which the next process resumes. */
  sessionId: string | null;
  fork: BranchFork | null;

  constructor(host: ConversationHost) {
    const { session } = host.config;
    this.#host = host;
    this.sessionId = session?.sdkSessionId ?? null;
    this.fork = session?.branchFromSdkSessionId
      ? {
          sdkSessionId: session.branchFromSdkSessionId,
          cwd: session.branchFromSdkCwd ?? null,
          turnId: session.branchFromSdkTurnId ?? null,
        }
      : null;
  }

  /** There is something to continue. */
  get hasBegun() {
    return this.sessionId !== null || this.fork !== null;
  }

  get #live(): PersistentQuery | null {
    return this.#query?.isEnded ? null : this.#query;
  }

  /** Why the last process ended by itself, and what it said. */
  get processFailure() {
    return { failure: this.#query?.failure, stderr: this.#stderr.text, cwd: this.#startOptions.cwd ?? '' };
  }

  /** Resolves to the turn's messages. */
  async beginPersistentTurn(message: SDKUserMessage, isRetry: boolean): Promise<AsyncIterable<SDKMessage>> {
    return (await this.#queryForNextTurn(isRetry)).beginTurn(message);
  }

  /** Where the conversation is kept, once the last turn is written down. */
  async storedFile(): Promise<string | undefined> {
    await this.#stopped;
    return this.sessionId ? findConversationFile(this.sessionId) : undefined;
  }

  get hasUnpromptedTurn() {
    return this.#query?.hasUnpromptedTurn ?? false;
  }

  followUnpromptedTurn(): AsyncIterable<SDKMessage> | undefined {
    return this.#query?.followUnpromptedTurn();
  }

  /** The process has left the settings that it was started with, and who chooses those again has to get them. */
  noteOwnSettings(): void {
    this.#queryKey = '';
  }

  async currentModel(): Promise<string | undefined> {
    return this.#live?.currentModel();
  }

  /** The commands of the process that would serve the next turn. */
  async commands(isRetry: boolean): Promise<SlashCommand[]> {
    return (await this.#queryForNextTurn(isRetry)).commands();
  }

  /** Starts the process that the next turn needs, unless it runs already. */
  async start(): Promise<void> {
    // Somebody only begins to write, and a renewed token would end what runs in the background.
    if (this.#live?.hasLiveTasks) return;
    await this.#queryForNextTurn(false);
    // Closed while the credentials were on their way.
    if (this.#isClosed) this.close();
  }

  /** The running process where it can serve the turn, else a new one. */
  async #queryForNextTurn(isRetry: boolean): Promise<PersistentQuery> {
    await this.#stopped;
    const resumed = this.#live ? undefined : (this.sessionId ?? this.fork?.sdkSessionId);
    if (resumed) await setAsideWithGap(resumed);
    await this.#host.auth.refresh();
    const options = this.#buildOptions(isRetry, await this.#host.getSystemPrompt());
    const pool = this.#host.config.mcpPool;
    const sourceTools = pool?.getConnectedSlugs().map((slug) => [slug, pool.getTools(slug)]);
    const key = optionsKey(options, sourceTools);
    // Started ahead, before the user chose another folder. Later on, a conversation stays where it began.
    if (options.cwd !== this.#startOptions.cwd && (!this.hasBegun || this.#isFolderBack(options.cwd))) {
      this.teardownPersistentQuery('restart');
    }
    const running = this.#live;
    if (running && key !== this.#queryKey) {
      const token = this.#startOptions.env?.CLAUDE_CODE_OAUTH_TOKEN;
      // With a token that was renewed since, the model would refuse this turn, and the process end all the same.
      const isStale = !running.asksModel && options.env?.CLAUDE_CODE_OAUTH_TOKEN !== token;
      if (running.hasLiveTasks && !isStale) await this.#changeLive(running, options);
      else this.teardownPersistentQuery('restart');
    }
    if (this.#live) return this.#live;
    const predecessor = this.sessionId && endOfLastProcess(this.sessionId);
    // From the top, since settings may change and another caller may start a process meanwhile.
    if (predecessor) return predecessor.then(() => this.#queryForNextTurn(isRetry));
    this.#queryKey = key;
    return this.#startQuery(options);
  }

  #startQuery(options: SdkQueryOptions): PersistentQuery {
    this.#stderr.clear();
    this.#startOptions = options;
    this.#host.onNewProcess();
    const query = new PersistentQuery(
      { ...options, mcpServers: this.#servers() },
      {
        onSessionId: (id) => this.#noteSessionId(id),
        onBetweenTurns: (between) => this.routeBackgroundMessage(between),
        onStopped: (result) => this.#host.onStopped(result),
        onUnpromptedTurn: () => this.#host.onBackgroundEvent({ type: 'unprompted_turn' }),
        onEnded: (reason, exited) => this.#noteEnd(reason, exited),
      },
    );
    this.#query = query;
    void query.commands().then((commands) => this.#noteCommands(commands));
    return query;
  }

  routeBackgroundMessage(message: SDKMessage): void {
    const notice = memoryNotice(message);
    if (notice) return this.#host.onBackgroundEvent(notice);
    const steps = this.#host.subagentSteps(message);
    for (const step of steps) this.#host.onBackgroundEvent({ type: 'subagent_step', step });
    if (steps.length > 0) return;
    if (message.type === 'system' && message.subtype === 'task_notification' && message.task_id) {
      return this.#host.onBackgroundEvent(taskCompletion(message));
    }
    const subtype = 'subtype' in message ? message.subtype : '';
    debug(`[bg-lifecycle] dropping unexpected between-turns message: ${message.type}/${subtype}`);
  }

  /**
   * Ends the turn's stream at once; the next turn continues the conversation, mostly in a new process. `keepsShells` is
   * for a message that runs again.
   */
  stop(keepsShells = false): void {
    if (keepsShells) for (const task of this.#query?.helpers ?? []) this.#cutOffHelpers.add(task);
    if (this.#query) this.#stopped = this.#query.stop(keepsShells);
  }

  /**
   * For the next message. The SDK tells the model of each end as if the user had wanted it, and not to start the task
   * again. After a stop that is right; where a message runs again the work would just be missing.
   */
  takeCutOffHelpers(): string[] {
    const tasks = [...this.#cutOffHelpers];
    this.#cutOffHelpers.clear();
    return tasks;
  }

  async stopTask(taskId: string): Promise<void> {
    if (!this.#live) throw new Error(`Task ${taskId} is not running any more.`);
    await this.#live.stopTask(taskId);
  }

  /** The SDK wakes the model for each task that is stopped alone, but not for what an interruption ends. */
  stopSubagents(): void {
    this.#query?.interrupt();
  }

  teardownPersistentQuery(reason = 'teardown'): void {
    this.#query?.teardown(reason);
    this.#query = null;
  }

  /** Ends the conversation for good. */
  close(): void {
    this.#isClosed = true;
    this.teardownPersistentQuery('destroy');
  }

  /** The next turn continues the conversation in a new process. */
  releaseIdleProcess(): void {
    if (this.#query && !this.#query.hasLiveTasks) this.teardownPersistentQuery('idle');
  }

  /** The next turn begins a conversation of its own. */
  forget(): void {
    this.teardownPersistentQuery();
    this.#cutOffHelpers.clear();
    this.sessionId = null;
    this.fork = null;
  }

  resolveSpawnCwd({ isRetry, sessionId }: { isRetry: boolean; sessionId?: string }): string {
    const { workspace, session } = this.#host.config;
    const folder = sessionId && getSessionPath(workspace.rootPath, sessionId);
    return firstDirectory([isRetry ? null : this.fork?.cwd, session?.sdkCwd, folder], workspace.rootPath);
  }

  /** The chosen folder was away when the process started, which has stood in the chat's own since. */
  #isFolderBack(cwd: string | undefined): boolean {
    const { workspace, session } = this.#host.config;
    if (!session || cwd !== session.sdkCwd) return false;
    return this.#startOptions.cwd === getSessionPath(workspace.rootPath, session.id);
  }

  #noteEnd(reason: string, exited: Promise<void>): void {
    if (this.sessionId) noteEndingProcess(this.sessionId, exited);
    this.#host.onBackgroundEvent({ type: 'background_query_ended', reason });
  }

  #noteCommands(commands: SlashCommand[]): void {
    for (const name of withheldNames(commands)) this.withheldCommands.add(name);
  }

  #noteSessionId(id: string): void {
    if (id === this.sessionId) return;
    this.sessionId = id;
    this.fork = null;
    this.#host.onSessionId(id);
  }

  #buildOptions(isRetry: boolean, systemPrompt: string): SdkQueryOptions {
    const { auth, config, getSettings, getToolGate } = this.#host;
    const { model, thinkingLevel } = getSettings();
    const { env: common, ...executable } = getDefaultOptions(config.envOverrides);
    const env = auth.apply(common, config.envOverrides);
    return {
      ...FIXED_OPTIONS,
      ...executable,
      env: { ...env, ...HOST_MANAGED },
      settings: {
        ...buildFixedSettings(),
        ...connectionSettings(env, config.envOverrides),
        cleanupPeriodDays: daysToKeepConversations(),
      },
      model,
      ...resolveClaudeThinkingOptions({ thinkingLevel, model }),
      cwd: this.resolveSpawnCwd({ isRetry, sessionId: config.session?.id }),
      ...this.#continuation(),
      // Else the program goes on with the prompt of the first turn for good, also in another folder or project.
      systemPrompt: { type: 'custom', prompt: systemPrompt, snapshot: false },
      ...getToolGate(),
      stderr: (chunk) => this.#stderr.add(chunk),
    };
  }

  #continuation(): SdkQueryOptions {
    if (this.sessionId) return { resume: this.sessionId };
    if (!this.fork) return {};
    const { sdkSessionId, turnId } = this.fork;
    return { resume: sdkSessionId, forkSession: true, ...(turnId ? { resumeSessionAt: turnId } : {}) };
  }

  #servers(): NonNullable<SdkQueryOptions['mcpServers']> {
    const { config, getSessionServers } = this.#host;
    return { ...(config.mcpPool ? createSourceProxyServers(config.mcpPool) : {}), ...getSessionServers() };
  }

  /** A new process would end the tasks that still run in the background. */
  async #changeLive(query: PersistentQuery, options: SdkQueryOptions): Promise<void> {
    const { thinking, maxThinkingTokens = null, effort = null } = options;
    this.noteOwnSettings();
    await query.live.setModel(options.model);
    await query.live.setMaxThinkingTokens(thinking?.type === 'disabled' ? 0 : maxThinkingTokens);
    // For models that choose their own budget, the call above only switches thinking on and off.
    await query.live.applyFlagSettings({ effortLevel: effort });
    await query.live.setMcpServers(this.#servers());
  }
}
