/*
 * Runs a conversation with a model by handing its messages to a separate server process and
 * turning what comes back into events. chatImpl opens a Turn and starts #begin without waiting;
 * #begin gets the server ready and sends the prompt, the server's messages feed the turn through
 * ServerMessages, and #read yields its events. The current turn and one waiting steering message
 * are the shared state: a new message replaces both, and an id keeps late messages out of a newer
 * turn. A stop ends the turn on this side at once, without waiting for the server.
 */
import { EngineError, reasonOf, say, tell } from '../../i18n/say.ts';
import { getModelContextWindow } from '../../config/models.ts';
import { messageOf } from '../../utils/message-of.ts';
import { isHandoff } from '../backend/abort-reason.ts';
import type {
  AbortReason,
  AgentAttachment,
  AgentEvent,
  BackendConfig,
  LLMQueryRequest,
  LLMQueryResult,
  PiBackendRuntime,
} from '../backend/types.ts';
import { BaseAgent } from '../base-agent.ts';
import { SourceActivationDrainController } from '../managers/source-activation-drain.ts';
import { runBrowserTool } from '../session-tools/browser-tool.ts';
import { PiConversation } from './process/conversation.ts';
import { RequestTimeoutError } from './process/requests.ts';
import { ConversationLostError, type ServerProcess } from './process/server-process.ts';
import { findClaudeModel } from './tools/claude-models.ts';
import { HostTools } from './tools/host-tools.ts';
import { KnownFiles } from './tools/known-files.ts';
import { withSavedScreenshot } from './tools/screenshot.ts';
import { missingSignIn, type GateHost } from './tools/tool-gate.ts';
import { resolveToolPath } from './tools/tool-names.ts';
import { isRefusedToken, toErrorEvent } from './turn/errors.ts';
import { compacted, COMPACTING, NOTHING_COMPACTED } from '../backend/memory-notices.ts';
import { PiEventAdapter } from './turn/event-adapter.ts';
import { ServerMessages } from './turn/server-messages.ts';
import { prepareSystemPrompt } from '../../prompts/system.ts';
import { buildSystemPrompt } from './turn/system-prompt.ts';
import { Turn } from './turn/turn.ts';
import { buildUserMessage, joinParts, parseCompactCommand } from './turn/user-message.ts';

/** Drives the models of all other providers through the coding-agent server, a process of its own. */
export class PiAgent extends BaseAgent {
  protected readonly backendName = 'Velto Backend';
  readonly #conversation: PiConversation;
  readonly #adapter: PiEventAdapter;
  readonly #tools: HostTools;
  readonly #knownFiles = new KnownFiles();
  #turn: Turn | undefined;
  #steering: string | undefined;

  constructor(config: BackendConfig) {
    super({ ...config, provider: 'pi' }, '', getModelContextWindow(config.model ?? ''));
    this.#adapter = new PiEventAdapter({
      // Read through a function because updateRuntimeConfig can change the small model later.
      getMiniModel: () => this.config.miniModel,
      toErrorEvent: (text) => this.#failure(text),
    });
    this.#adapter.setSessionDir(this.sessionPath);
    this.#tools = new HostTools({
      config: this.config,
      sessionId: this._sessionId,
      prerequisites: this.prerequisiteManager,
      isSignedOut: (slug) => missingSignIn(slug, { sourceManager: this.sourceManager }) !== undefined,
      backendTools: {
        browser_tool: async ({ command }) =>
          withSavedScreenshot(await runBrowserTool(this._sessionId, command as string | string[]), this.sessionPath),
        // An empty answer is replaced by words, so that the calling model doesn't get a blank tool
        // result.
        call_llm: async (args) => (await this.preExecuteCallLlm(args)).text || '(Model returned empty response)',
        spawn_session: async (args) => JSON.stringify(await this.preExecuteSpawnSession(args), null, 2),
      },
    });
    // Comes after the adapter and the tools, which the message handler takes as they are. The
    // handler's own use of the conversation sits in a callback and is looked up only when a
    // message arrives.
    this.#conversation = this.#createConversation(this.#createServerMessages());
    if (!config.isHeadless) this.startConfigWatcher();
  }

  #createServerMessages(): ServerMessages {
    return new ServerMessages({
      adapter: this.#adapter,
      tools: this.#tools,
      runningTurn: (id) => this.#runningTurn(id),
      gateHost: (turn, server) => this.#gateHost(turn, server),
      onSteeringRead: () => {
        // Taking the message also clears it, so a second report from the server raises no second
        // event.
        if (this.takeSteering()) this.onBackgroundEvent?.({ type: 'steering_taken' });
      },
      onSessionId: (id) => this.#conversation.noteSessionId(id),
      onFileChanged: (path) => this.#knownFiles.noteChanged(resolveToolPath(path, this.shellFolder)),
      onCompacted: () => this.resetPrerequisiteState(),
      fire: (event, input) => this.#fire(event, input),
      debug: (message) => this.debug(message),
    });
  }

  #createConversation(messages: ServerMessages): PiConversation {
    return new PiConversation({
      config: this.config,
      sessionId: this._sessionId,
      // A function, so that the conversation gets the model, level and folder of the moment and
      // not those of the construction.
      getSettings: () => ({
        model: this._model,
        thinkingLevel: this._thinkingLevel,
        workingDirectory: this.shellFolder,
      }),
      getTools: () => this.#tools.definitions(),
      onStart: (source) => this.#fire('SessionStart', { source, ...(this._model && { model: this._model }) }),
      onAuthRequired: (message) => this.onBackendAuthRequired?.(message),
      onMessage: (message, server) => messages.handle(message, server),
      onError: (text, isOneShot) => {
        // Built even for a single question, because #failure also renews the tokens when the
        // provider refused them. The event itself is dropped then, as the caller of that question
        // gets the error as a rejection.
        const event = this.#failure(text);
        if (isOneShot) return;
        const plain = tell({ message: say('engine.helper.failed', { reason: text }) });
        // A plain error is told as a failure of the helper with the reason in it, while an event
        // of a more specific type goes out as it is.
        this.#turn?.emit(event.type === 'error' ? { type: 'error', ...plain } : event);
      },
      onExit: (cause) => this.#fail(this.#turn, cause),
      debug: (message) => this.debug(message),
    });
  }

  #fire(event: string, input: Record<string, unknown> = {}): void {
    void this.emitAutomationEvent(event, input);
  }

  /**
   * Does nothing for a turn that is already over. A stop has fired Stop itself, and the process
   * may exit after it; without this check automations would hear Stop twice.
   */
  #fail(turn: Turn | undefined, cause: unknown): void {
    if (!turn || turn.isOver) return;
    turn.end(this.#failure(cause), { type: 'complete' });
    this.#fire('Stop');
  }

  #failure(cause: unknown): AgentEvent {
    // Our own program's end is no failure of the provider's service.
    if (cause instanceof EngineError) return { type: 'error', ...tell({ message: reasonOf(cause) }) };
    const text = messageOf(cause);
    // Renewing goes on in the background, for later requests; the present failure is still
    // reported.
    if (isRefusedToken(text)) void this.#conversation.refreshAndPushTokens();
    return toErrorEvent(text, this.config.authType);
  }

  // Turns.

  protected async *chatImpl(message: string, attachments?: AgentAttachment[]): AsyncGenerator<AgentEvent> {
    const turn = new Turn();
    // The earlier turn ends without further events, so its reader finishes and can't take what
    // belongs to the new one.
    this.#turn?.end();
    this.#turn = turn;
    this.#steering = undefined;
    this.#adapter.startTurn(turn.id);
    this.#fire('UserPromptSubmit', { prompt: this.getCurrentTurnUserMessage() });
    // Not awaited: a stop must end the turn also while the server starts.
    this.#begin(turn, message, attachments).catch((error: unknown) => this.#fail(turn, error));
    try {
      yield* this.#read(turn);
      // Only the current turn may hand the message back: if a newer one has replaced it, the
      // waiting message belongs to that one. This is also how a message returns when no tool
      // result came to carry it.
      const undelivered = this.#turn === turn && this.takeSteering();
      if (undelivered) yield { type: 'steer_undelivered', message: undelivered };
    } finally {
      // Nobody reads the rest, so the model shouldn't go on either.
      if (!turn.isOver) this.forceAbort('internal_error');
    }
  }

  async #begin(turn: Turn, message: string, attachments?: AgentAttachment[]): Promise<void> {
    // Started before the server and awaited after it, so that the two waits overlap.
    const prepared = prepareSystemPrompt(this.workingDirectory, this.config.systemPromptPreset);
    const recovery = await this.#startOrRecover(turn);
    await prepared;
    const server = await this.#conversation.prepareTurn();
    // The user may have stopped the turn during the waits above. Sending the prompt now would set
    // the model to work with nobody reading.
    if (turn.isOver) return;
    const compaction = parseCompactCommand(message);
    if (compaction) return this.#compact(turn, server, compaction.customInstructions);
    // What changes from message to message goes into the user's message and the stable parts into
    // the system prompt, which therefore varies less between turns.
    const context = this.promptBuilder.buildVolatileContextParts({}, this.sourceManager.formatSourceState());
    const prompt = buildUserMessage(context, joinParts([recovery, message]), attachments);
    const instructions = buildSystemPrompt(this.config, this.workingDirectory, this.backendName);
    const systemPrompt = joinParts([instructions, ...this.promptBuilder.buildStableContextParts()]);
    server.send({ type: 'prompt', id: turn.id, systemPrompt, ...prompt });
  }

  /** Gives what the model must be told when its conversation is lost. No other failure is worth forgetting it. */
  async #startOrRecover(turn: Turn): Promise<string | null> {
    try {
      await this.#conversation.ensureSubprocess();
      return null;
    } catch (error) {
      // A lost conversation is given up only for a turn that still runs; a stopped one leaves it
      // alone. The server isn't started again here, since #begin goes on to prepareTurn. The
      // returned context is then put before the user's message.
      if (!(error instanceof ConversationLostError) || turn.isOver) throw error;
      if (this.#conversation.isForking) this.config.onBranchForkInvalidated?.();
      this.#conversation.forget();
      this.clearSessionForRecovery();
      turn.emit({ type: 'info', ...tell({ message: say('engine.notice.notResumed') }) });
      return this.buildRecoveryContext();
    }
  }

  async #compact(turn: Turn, server: ServerProcess, customInstructions: string | undefined): Promise<void> {
    this.#fire('PreCompact', { source: 'manual', trigger: 'manual' });
    turn.emit(COMPACTING);
    const { result } = await server.request({ type: 'compact', customInstructions });
    // Having nothing to shorten counts as done and not as an error, so the turn ends with
    // "complete" in either case. No Stop is fired on this path.
    if (!result) return turn.end(NOTHING_COMPACTED, { type: 'complete' });
    this.resetPrerequisiteState();
    const tokens = result.tokensBefore.toLocaleString();
    turn.end(compacted('engine.notice.compactedFrom', { tokens }), { type: 'complete' });
  }

  /** A turn that activated a source ends after its tools' results, and the engine sends its message again. */
  async *#read(turn: Turn): AsyncGenerator<AgentEvent> {
    const drain = new SourceActivationDrainController('fire-on-non-tool-result');
    let restart: AgentEvent | null = null;
    for await (const told of turn.events()) {
      // The restart waits for the first event that is not a tool result, so the results of tools
      // called side by side still come through before the turn is cut.
      restart = drain.shouldFireBeforeEvent(told);
      if (restart) break;
      // The library refuses a tool that it doesn't know before it asks us.
      const event = told.type === 'tool_result' ? await this.activateSourceOf(told, drain.capturedSlug) : told;
      // The event is observed after activateSourceOf, which may itself have switched on the source
      // whose restart is picked up here.
      drain.observe(event, () => this.consumePendingSourceActivationRestart());
      yield event;
    }
    // Covers a turn that ran out of events after its last tool result, where no further event
    // could trigger the restart.
    restart ??= drain.shouldFireAtBoundary();
    if (!restart) return;
    // Also marks the turn as over, so the cleanup in chatImpl doesn't abort it again as an
    // internal error. The restart is yielded last, after the closing events.
    this.forceAbort('source_activated');
    yield* this.#adapter.endEarly();
    yield restart;
  }

  override updateWorkingDirectory(path: string): void {
    super.updateWorkingDirectory(path);
    this.updateSdkCwd();
  }

  /** The agent's shell moves to the chosen folder before the next turn, and must not be said to stay where it began. */
  override updateSdkCwd(): void {
    super.updateSdkCwd(this.workingDirectory);
  }

  // What the server's messages need.

  #runningTurn(id = this.#turn?.id): Turn | undefined {
    // Without an id the current turn is meant. The id of an earlier turn gives undefined even
    // while a new one runs, which keeps late messages of a stopped turn out of the new answer.
    return this.isProcessing() && this.#turn?.id === id ? this.#turn : undefined;
  }

  /**
   * The working folder is the one the server really runs in, because the user may have chosen
   * another that counts only from the next turn.
   */
  #gateHost({ signal }: Turn, { cwd }: ServerProcess): GateHost {
    return {
      ...this.toolHookHost(),
      signal,
      workingDirectory: cwd,
      // The user's message is kept with the source, since it has to be sent again once the turn
      // has ended.
      onSourceActivated: (sourceSlug) =>
        this.setPendingSourceActivationRestart({ sourceSlug, userMessage: this.getCurrentTurnUserMessage() ?? '' }),
      knownFiles: this.#knownFiles,
    };
  }

  // Stops, steering and questions.

  isProcessing(): boolean {
    // Compared with false on purpose: without a turn the left side is undefined, and the result is
    // false as well.
    return this.#turn?.isOver === false;
  }

  forceAbort(reason: AbortReason = 'user_stop'): void {
    // After the activation of a source the message runs again, and stops then.
    if (reason !== 'source_activated') this.#fire('Stop');
    // A user who stops doesn't want the waiting message sent either. For other reasons, such as a
    // question to the user, it stays, and chatImpl gives it back as undelivered.
    if (reason === 'user_stop') this.#steering = undefined;
    // After a handoff the server stops by itself, once it has stored the tool's result.
    if (this.isProcessing() && !isHandoff(reason)) this.#conversation.abort();
    // Closes what the adapter still has open and ends the turn here, so the reader is free even if
    // the server is slow to stop.
    this.#turn?.end(...this.#adapter.endEarly());
    this.permissions.clear();
  }

  /** Goes to the model with the results of its tools. Kept until then: a stop or a crash must not lose it. */
  override redirect(message: string): boolean {
    // Only one message can wait at a time. False tells the caller that it was not taken: after
    // "Also the cellar" is accepted, "And the attic" is refused until the first has been read.
    if (!this.#turn || this.#turn.isOver || this.#steering) return false;
    this.#steering = message;
    this.#conversation.tell({ type: 'steer', id: this.#turn.id, message });
    return true;
  }

  /**
   * Reads and clears in one step, so a message is either reported as taken by the model or given
   * back as undelivered, but not both.
   */
  override takeSteering(): string | undefined {
    const message = this.#steering;
    this.#steering = undefined;
    return message;
  }

  // Single questions, beside the conversation.

  async runMiniCompletion(prompt: string): Promise<string | null> {
    const server = await this.#conversation.ensureSubprocess();
    try {
      return (await server.request({ type: 'mini_completion', prompt })).text || null;
    } catch (error) {
      // A late answer counts as none, like an empty one; other failures reach the caller.
      if (error instanceof RequestTimeoutError) return null;
      throw error;
    }
  }

  async queryLlm(request: LLMQueryRequest): Promise<LLMQueryResult> {
    const server = await this.#conversation.ensureSubprocess();
    const { result } = await server.request({ type: 'llm_query', request });
    if (!result) throw new Error('llm_query failed');
    return result;
  }

  /** The tool's description suggests Claude's models; for one that is not offered, the session's fast model answers. */
  protected override validateCallLlmModel(model: string): string | undefined {
    if (!model.startsWith('claude-')) return model;
    // Without a list of its own models the connection is taken to offer just the session's model.
    // Names that don't begin with "claude-" have already passed unchanged.
    const { customModels = [this._model] } = (this.config.runtime ?? {}) as PiBackendRuntime;
    return findClaudeModel(model, customModels, this._model);
  }

  // Settings and the process.

  override setModel(model: string): void {
    super.setModel(model);
    // Tells a running server at once; one that starts later gets the model through getSettings.
    this.#conversation.tell({ type: 'set_model', model });
  }

  override setThinkingLevel(level: Parameters<BaseAgent['setThinkingLevel']>[0]): void {
    super.setThinkingLevel(level);
    // Sends the level that the base class holds after the change, not the argument.
    this.#conversation.tell({ type: 'set_thinking_level', level: this._thinkingLevel });
  }

  override updateRuntimeConfig(
    update: Pick<BackendConfig, 'model' | 'miniModel' | 'providerType' | 'authType' | 'runtime'>,
  ) {
    const { config } = this;
    const { model = this._model, miniModel = config.miniModel } = update;
    const { providerType = config.providerType, authType = config.authType } = update;
    // Merged key by key: an update with only a baseUrl keeps the piAuthProvider that was set
    // before. Fields left undefined in the update keep their present values too.
    const runtime = { ...config.runtime, ...update.runtime };
    // Changes the existing object instead of replacing it, because the tools and the conversation
    // were given that same object at construction.
    Object.assign(config, { model, miniModel, providerType, authType, runtime });
    this._model = model;
    return this.#conversation.applyRuntimeConfig();
  }

  /**
   * Returns at once for a session that is no branch. Otherwise it starts the server and insists on
   * a session id, so a branch that can't be made fails here and not in the middle of the first
   * message.
   */
  override async ensureBranchReady(): Promise<void> {
    const { branchFromMessageId, branchFromSessionPath } = this.config.session ?? {};
    if (!branchFromMessageId) return;
    if (!branchFromSessionPath) throw new Error('Pi branch preflight failed: missing branchFromSessionPath metadata');
    const server = await this.#conversation.ensureSubprocess();
    const { sessionId } = await server.request({ type: 'ensure_session_ready' });
    if (!sessionId) throw new Error('Pi branch preflight failed: subprocess did not provide a session ID');
    this.#conversation.noteSessionId(sessionId);
  }

  protected override storedConversation(): Promise<string | undefined> {
    return this.#conversation.storedFile(this.sessionPath);
  }

  override async startProcess(): Promise<void> {
    await this.#conversation.ensureSubprocess();
  }

  override releaseIdleProcess(): void {
    // A running turn needs its server, so the process is released only between turns.
    if (!this.isProcessing()) this.#conversation.releaseIfIdle();
  }

  /** The session's sources stay connected for the next agent. */
  override disposeForRestart(): Promise<void> {
    // The turn ends before the process closes. When the exit is reported afterwards, #fail finds
    // the turn over and shows no error for a wanted end.
    this.#turn?.end();
    this.permissions.clear();
    this.stopConfigWatcher();
    this.unregister();
    return this.#conversation.close();
  }

  override destroy(): void {
    // Not awaited, but the turn, the permissions and the watcher are dealt with before the first
    // wait, so they are settled when the base class cleans up. Only the closing of the process
    // goes on after that.
    void this.disposeForRestart();
    super.destroy();
  }
}
