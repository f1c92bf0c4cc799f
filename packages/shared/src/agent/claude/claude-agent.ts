/*
 * Runs chat turns against a long-lived SDK process and turns what it sends into agent events. A
 * message passes through chatImpl, #asTurn, #answer, #runTurn and #readToEnd; when the
 * conversation can't be resumed, #recoverConversation sends it through chat again, inside the same
 * turn. The agent keeps the state of the turn (whether one runs, why it was stopped, which
 * steering text waits), while helper objects hold the process, the event mapping, the pinned
 * prompt and the usage. These reach back through callbacks, and the tool hooks read the turn's
 * state while it changes, so the order in which fields are set and the process is stopped matters.
 */
import { say, tell } from '../../i18n/say.ts';
import {
  DEFAULT_MODEL,
  FALLBACK_CONTEXT_WINDOW,
  getDefaultSummarizationModel,
  getModelContextWindow,
} from '../../config/models.ts';
import { getLastApiError } from '../../interceptor-common.ts';
import { debug } from '../../utils/debug.ts';
import { isHandoff } from '../backend/abort-reason.ts';
import type {
  AbortReason,
  AgentAttachment,
  AgentEvent,
  BackendConfig,
  ChatOptions,
  LLMQueryRequest,
  LLMQueryResult,
  PostInitResult,
} from '../backend/types.ts';
import { BaseAgent } from '../base-agent.ts';
import { getPermissionModeDiagnostics } from '../../permissions/mode-manager.ts';
import { getSessionScopedTools } from '../session-tools/index.ts';
import { ClaudeAuth } from './process/auth.ts';
import { isForkUnavailable } from './turn/branch.ts';
import { prepareRecovery } from './turn/recovery.ts';
import { ClaudeConversation } from './process/conversation.ts';
import { parseApiErrorFromDebugLog } from './turn/debug-log.ts';
import { mapClaudeSdkAssistantError } from './turn/error-mapper.ts';
import { ClaudeEventAdapter } from './turn/event-adapter.ts';
import { automationHooks } from './tools/automation-hooks.ts';
import { buildToolGate, MAX_STEERING_LENGTH } from './tools/hooks.ts';
import { RefusedReads } from './tools/refused-reads.ts';
import { queryLlm, runMiniCompletion } from './one-shot.ts';
import { getDefaultOptions } from './options.ts';
import { resolveProjectContext } from '../conversation/project-context.ts';
import type { SDKMessage, SdkQueryOptions } from './sdk-types.ts';
import { processError } from './process/spawn-error.ts';
import { PinnedSystemPrompt } from './process/system-prompt.ts';
import { keepHelpersInTurn, noteOnCommands } from './tools/foreground-helpers.ts';
import { decideToolCall } from './tools/tool-hook.ts';
import { decideDelivery, type Delivery } from './turn/commands.ts';
import { readTurn, type TurnEnd } from './turn/turn-reader.ts';
import { messageTokens, usageOfResult, wholeInput } from './turn/turn-usage.ts';
import { UsageLedger } from './turn/usage-ledger.ts';
import { buildSDKUserMessage } from './turn/user-message.ts';

/**
 * Heads the JSON list that #buildContextParts adds, hence the colon at its end. A process test
 * looks for "Start them again" with the task's description at most 60 characters behind it.
 */
const CUT_OFF =
  'The application ended these sub-agents together with the last turn, before they were done. The user did not ask for that. Start them again if their results are still needed:';

/** Drives Claude models through the vendor's SDK. */
export class ClaudeAgent extends BaseAgent {
  protected readonly backendName = 'Claude';
  /**
   * Must exist before the conversation is created, which gets the object itself and not a function
   * that looks it up.
   */
  readonly #auth: ClaudeAuth;
  readonly #conversation: ClaudeConversation;
  readonly #adapter: ClaudeEventAdapter;
  /**
   * The handler is looked up at each event, since the owner may set onBackgroundEvent after
   * construction or replace it.
   */
  readonly #refusedReads = new RefusedReads((event) => this.onBackgroundEvent?.(event));
  readonly #prompt = new PinnedSystemPrompt();
  readonly #usage: UsageLedger;
  /**
   * True from the start of #asTurn to its finally block, a second attempt included. Steering is
   * taken only while it is true, and starting or releasing the process is left alone meanwhile.
   */
  #isInTurn = false;
  /**
   * Set when the conversation reports a new process and cleared by the next turn that sends a
   * message, so automations hear of one SessionStart even if the process was started twice in
   * between.
   */
  #isProcessNew = false;
  /** Automations have heard of the end of this turn. */
  #isStopTold = false;
  /**
   * Holds one message at most: redirect refuses a second until the first has been taken.
   */
  #pendingSteerMessage: string | null = null;
  /**
   * Kept for #mapSDKError, which is called from the adapter and doesn't see the turn's arguments.
   */
  #lastTurnHadAttachments = false;
  /**
   * Outlives its turn: only the start of the next one clears it. Whoever reads it between turns
   * must check #isInTurn too.
   */
  #abortReason: AbortReason | undefined;
  /** Kept for a second attempt at the same turn: building them uses up the notice of a changed mode. */
  #contextParts: string[] = [];

  /**
   * The session's model goes before the one of the config, and that before the default. With none
   * in the session and "a" in the config, "a" is used, and the base class gets the context window
   * for "a", or the fallback size if none is known.
   */
  constructor(config: BackendConfig) {
    const model = config.session?.model ?? config.model ?? DEFAULT_MODEL;
    super(
      { ...config, provider: 'anthropic', model },
      DEFAULT_MODEL,
      getModelContextWindow(model) ?? FALLBACK_CONTEXT_WINDOW,
    );
    this.#auth = new ClaudeAuth(config.connectionSlug);
    this.#usage = new UsageLedger(this.sessionPath, config.session?.branchFromSessionPath);
    this.#adapter = new ClaudeEventAdapter({
      onDebug: (message) => this.debug(message),
      mapSDKError: (kind, text) => this.#mapSDKError(kind, text),
      refusedReads: this.#refusedReads,
    });
    this.#conversation = this.#createConversation();
    this.debug(`Using model: ${model}`);
    if (!config.isHeadless) this.startConfigWatcher();
  }

  /**
   * Settings, prompt, gate and servers are passed as functions, so a process started later gets
   * the values of that moment and not those of the constructor.
   */
  #createConversation(): ClaudeConversation {
    return new ClaudeConversation({
      config: this.config,
      auth: this.#auth,
      getSettings: () => ({ model: this._model, thinkingLevel: this._thinkingLevel }),
      getSystemPrompt: () => this.#buildSystemPrompt(),
      getToolGate: () => this.#buildToolGate(),
      getSessionServers: () => this.#sessionServers(),
      subagentSteps: (message) => this.#adapter.subagentSteps(message),
      onNewProcess: () => {
        this.#usage.noteNewProcess();
        this.#isProcessNew = true;
      },
      onSessionId: (id) => this.config.onSdkSessionIdUpdate?.(id),
      // The usage of a stopped turn goes through the same ledger as that of a turn read to its
      // end, so that neither is left out of the count. It travels as a background event instead of
      // through the turn's generator.
      onStopped: (result) => {
        const usage = usageOfResult(result, undefined, this._model);
        const own = this.#usage.takeTurn(usage, wholeInput(messageTokens(result.usage)));
        this.onBackgroundEvent?.({ type: 'stopped_turn_usage', usage: own });
      },
      onBackgroundEvent: (event) => {
        // The approved runs follow both the end of a task and the steps of a sub-agent, and hear
        // of them before the owner does.
        if (event.type === 'task_completed') this.approvedRuns.follow(event);
        if (event.type === 'subagent_step') this.approvedRuns.follow(event.step);
        this.onBackgroundEvent?.(event);
      },
    });
  }

  /** Short jobs such as titles run without a session and need none of its tools. */
  #sessionServers(): NonNullable<SdkQueryOptions['mcpServers']> {
    const { workspace, isHeadless, systemPromptPreset } = this.config;
    if (isHeadless) return {};
    return { session: getSessionScopedTools(this._sessionId, workspace.rootPath, workspace.id, systemPromptPreset) };
  }

  override postInit(): Promise<PostInitResult> {
    return this.#auth.resolve();
  }

  // Turns.

  protected async *chatImpl(
    message: string,
    attachments?: AgentAttachment[],
    options: ChatOptions = {},
  ): AsyncGenerator<AgentEvent> {
    // A second attempt comes from #recoverConversation and so already runs inside the #asTurn of
    // the first. Wrapping it again would wipe the abort reason and the waiting steering text, and
    // end the turn's state too early. It also skips #answer, which keeps the context parts that
    // were built, and doesn't announce the prompt to automations twice.
    if (options.isRetry) return yield* this.#runTurn(message, attachments, true);
    void this.emitAutomationEvent('UserPromptSubmit', { prompt: this.getCurrentTurnUserMessage() });
    yield* this.#asTurn(this.#answer(message, attachments));
  }

  async *#answer(message: string, attachments?: AgentAttachment[]): AsyncGenerator<AgentEvent> {
    // Built once for each message of the user and not in #runTurn, which may run twice for the
    // same message.
    this.#contextParts = this.#buildContextParts();
    // What a process was started with ahead of the first message binds nobody.
    if (!this.#conversation.hasBegun) this.#prompt.reset();
    if (this.#prompt.takeDriftNotice())
      yield { type: 'info', ...tell({ message: say('engine.notice.preferencesChanged') }) };
    // A fork already known to be out of reach goes straight to recovery, without a first attempt.
    // The third argument tells recovery so.
    if (isForkUnavailable(this.#conversation.fork)) yield* this.#recoverConversation(message, attachments, true);
    else yield* this.#runTurn(message, attachments, false);
  }

  /**
   * Runs after the turn has been read through, when the process has acted on the command. One
   * command may change the model, the thinking level, both or neither; messages that are no
   * command change nothing here.
   */
  async #followCommand(delivery: Delivery): Promise<void> {
    if (delivery.as !== 'command') return;
    // Only the process knows which model a name such as "haiku" stands for, and whether it took it.
    if (delivery.changesModel) this.#followModel(await this.#conversation.currentModel());
    if (!delivery.thinkingLevel) return;
    this.#conversation.noteOwnSettings();
    this.onBackgroundEvent?.({ type: 'thinking_changed', level: delivery.thinkingLevel });
  }

  /**
   * Called after a command and also by the turn reader when the model was replaced. Leaving early
   * for an unknown or unchanged model keeps the owner from hearing of the same change twice.
   */
  #followModel(model: string | undefined): void {
    if (!model || model === this._model) return;
    this.#conversation.noteOwnSettings();
    this.setModel(model);
    this.onBackgroundEvent?.({ type: 'model_changed', model });
  }

  /** What else a connection can change needs a new agent anyway, and would end the shells that this one has started. */
  override updateRuntimeConfig({ model }: Pick<BackendConfig, 'model'>): boolean {
    if (model) this.setModel(model);
    return true;
  }

  hasUnpromptedTurn(): boolean {
    return this.#conversation.hasUnpromptedTurn;
  }

  /**
   * Reads a turn that no user message began. Nothing is sent, so there is no context to build and
   * no command to follow, but the adapter must still be told of a new turn. Without such a turn
   * the generator ends with no event.
   */
  async *followUnpromptedTurn(): AsyncGenerator<AgentEvent> {
    const messages = this.#conversation.followUnpromptedTurn();
    if (!messages) return;
    this.#adapter.startTurn();
    yield* this.followRuns(this.#asTurn(this.#readToEnd(messages)));
  }

  /**
   * Puts the state of a turn around any stream of events, prompted or not. The finally block also
   * runs when the reader leaves its loop early or the stream throws, so the agent can't stay
   * marked as busy.
   */
  async *#asTurn(events: AsyncIterable<AgentEvent>): AsyncGenerator<AgentEvent> {
    this.#isInTurn = true;
    this.#abortReason = undefined;
    this.#pendingSteerMessage = null;
    this.#isStopTold = false;
    let isRead = false;
    let hasFailed = false;
    try {
      for await (const event of events) {
        // Once true it stays true: an error event counts as a failed turn even if a "complete"
        // follows it.
        hasFailed ||= event.type === 'error' || event.type === 'typed_error';
        yield event;
      }
      // No tool result came to carry the text along, so the user gets it back. After a stop by the
      // user nothing is left here, because forceAbort has already dropped it.
      const undelivered = this.takeSteering();
      if (undelivered) yield { type: 'steer_undelivered', message: undelivered };
      isRead = true;
    } finally {
      // Nobody reads the rest, so the model shouldn't go on either.
      if (!isRead) this.#conversation.stop();
      this.#isInTurn = false;
      this.#tellStop(hasFailed || !isRead);
    }
  }

  /** The SDK tells of no end but a good one, or of none at all when its process dies. */
  #tellStop(hasFailed: boolean): void {
    // Four cases end without an event: a hook has already told of the stop, the message will run
    // again, or the turn ended well with no reason set, which is the SDK's to tell. A failure, an
    // unread rest or any other abort reason is announced here.
    const reason = this.#abortReason;
    // Then the message runs again.
    if (this.#isStopTold || reason === 'source_activated' || !(hasFailed || reason)) return;
    void this.emitAutomationEvent('Stop', {});
  }

  async *#runTurn(
    message: string,
    attachments: AgentAttachment[] | undefined,
    isRetry: boolean,
  ): AsyncGenerator<AgentEvent> {
    const delivery = await decideDelivery(message, () => this.#conversation.commands(isRetry));
    // The message doesn't reach the process. A "complete" still follows, so that the reader sees
    // the turn end as it does otherwise.
    if (delivery.as === 'refused') {
      yield { type: 'info', ...tell({ message: say('engine.notice.commandRefused') }), statusType: 'command_refused' };
      yield { type: 'complete' };
      return;
    }
    this.#lastTurnHadAttachments = Boolean(attachments?.length);
    this.#adapter.startTurn();
    // With neither a session nor a fork there is no earlier conversation whose usage could be
    // carried on.
    if (!this.#conversation.sessionId && !this.#conversation.fork) this.#usage.startOver();
    const text = delivery.as === 'command' ? delivery.text : message;
    const userMessage = buildSDKUserMessage(this.#contextParts, text, attachments);
    // Without words of its own, a message ends with the name of an attached file.
    if (delivery.as === 'verbatim' || !text.trim()) userMessage.client_composed = true;
    // Read before the message is handed over, because afterwards the conversation counts as begun
    // and a first start would look like a resume.
    const source = this.#conversation.hasBegun ? 'resume' : 'startup';
    const messages = await this.#conversation.beginPersistentTurn(userMessage, isRetry);
    // Not with the process: that may start while the user still writes, and start again before there is a message.
    if (this.#isProcessNew) void this.emitAutomationEvent('SessionStart', { source, model: this._model });
    this.#isProcessNew = false;
    // Stopped while the process was still being made ready.
    if (this.#abortReason) this.#conversation.stop();
    // The delegation passes the events on and gives back how the turn ended. If the conversation
    // couldn't be resumed, the second attempt decides the delivery anew and follows a command
    // itself, so it isn't followed here as well.
    const end = yield* this.#readToEnd(messages);
    if (end === 'not-resumable') yield* this.#recoverConversation(message, attachments);
    else await this.#followCommand(delivery);
  }

  /**
   * Turns the way a stream ended into what the reader must still see. A stream cut off after an
   * abort is the effect of that stop and no failure of the process, so it is reported only without
   * a reason.
   */
  async *#readToEnd(messages: AsyncIterable<SDKMessage>): AsyncGenerator<AgentEvent, TurnEnd> {
    const end = yield* this.#readTurn(messages);
    if (end === 'source-activated') this.forceAbort('source_activated');
    else if (end === 'key-refused') yield* this.#reportRefusedKey();
    else if (end === 'cut-off' && !this.#abortReason) yield* this.#reportProcessFailure();
    // The adapter is emptied in every case, but what it held is dropped when a source was
    // activated, since the message then runs again.
    const pending = this.#adapter.flushPending();
    if (pending && end !== 'source-activated') yield pending;
    return end;
  }

  async *#reportRefusedKey(): AsyncGenerator<AgentEvent> {
    // The process goes before the error is yielded: a reader that leaves at the error would
    // otherwise keep a process with the refused key.
    this.#conversation.teardownPersistentQuery('key refused');
    // The text given here counts only if the debug log holds no error of its own.
    yield await this.#mapSDKError('authentication_failed', 'API Error: 401');
    yield { type: 'complete' };
  }

  #readTurn(messages: AsyncIterable<SDKMessage>): AsyncGenerator<AgentEvent, TurnEnd> {
    return readTurn(messages, {
      adapter: this.#adapter,
      consumePendingRestart: () => this.consumePendingSourceActivationRestart(),
      activateSourceOf: (...result) => this.activateSourceOf(...result),
      onForgotten: () => this.resetPrerequisiteState(),
      onModelReplaced: (model) => this.#followModel(model),
      // The same ledger that onStopped draws on, so both must report what they used in the same
      // terms.
      ownUsage: (usage, ownInput) => this.#usage.takeTurn(usage, ownInput),
    });
  }

  *#reportProcessFailure(): Generator<AgentEvent> {
    const { failure, stderr, cwd } = this.#conversation.processFailure;
    yield { type: 'typed_error', error: processError(failure, stderr, cwd) };
    yield { type: 'complete' };
  }

  /**
   * Prepares a replacement for the user's message, shows the notice, then goes through chat with
   * isRetry so that the turn's state and context parts stay as they are. The notice comes first,
   * ahead of what the new attempt yields.
   */
  async *#recoverConversation(
    message: string,
    attachments?: AgentAttachment[],
    isPreSpawn = false,
  ): AsyncGenerator<AgentEvent> {
    const host = {
      agent: this,
      config: this.config,
      conversation: this.#conversation,
      // Handed over as a function because #forgetConversation is private to this class.
      forget: () => this.#forgetConversation(),
    };
    const { notice, retry } = await prepareRecovery(host, message, isPreSpawn);
    yield { type: 'info', ...tell({ message: notice }) };
    yield* this.chat(retry, attachments, { isRetry: true });
  }

  override clearSessionForRecovery(): void {
    this.#forgetConversation();
    super.clearSessionForRecovery();
  }

  /**
   * Conversation and pinned prompt go together: a new conversation must not start with the prompt
   * fixed for the old one.
   */
  #forgetConversation(): void {
    this.#conversation.forget();
    this.#prompt.reset();
  }

  // What a turn hands to the SDK.

  #buildContextParts(): string[] {
    const { permissionMode, modeVersion, lastChangedBy, lastChangedAt } = getPermissionModeDiagnostics(this._sessionId);
    this.debug(
      `[ModeSnapshot] sessionId=${this._sessionId} buildSDKUserMessage mode=${permissionMode} modeVersion=${modeVersion} changedBy=${lastChangedBy} changedAt=${lastChangedAt}`,
    );
    const parts = this.promptBuilder.buildContextParts({}, this.sourceManager.formatSourceState());
    // Taking the list empties it, so the notice stands in one message only and later turns find it
    // in the history. That is also why these parts can't simply be built again for a second
    // attempt.
    const cutOff = this.#conversation.takeCutOffHelpers();
    if (cutOff.length === 0) return parts;
    return [...parts, `<ended_subagents>\n${CUT_OFF}\n${JSON.stringify(cutOff)}\n</ended_subagents>`];
  }

  #buildSystemPrompt(): Promise<string> {
    return this.#prompt.build({
      workspaceRootPath: this.config.workspace.rootPath,
      workingDirectory: this.workingDirectory,
      preset: this.config.systemPromptPreset,
      debugMode: this.config.debugMode,
      resolveProject: () => resolveProjectContext(this.config.workspace.rootPath, this.config.session?.projectId),
    });
  }

  #buildToolGate() {
    const { session, automationSystem } = this.config;
    const hooks = automationSystem?.buildSdkHooks({ sessionId: session?.id, sessionName: session?.name }) ?? {};
    // The callback marks the stop as told, which keeps #tellStop from emitting a second one at the
    // end of the same turn.
    const userHooks = automationHooks(hooks, () => void (this.#isStopTold = true));
    const events = Object.keys(userHooks);
    if (events.length > 0) debug(`[VeltoAgent] User SDK hooks loaded: ${events.join(', ')}`);
    return buildToolGate(
      {
        // A block is noted under the call's id before the decision goes back, so the adapter knows
        // of it by the time the refused call's result arrives. A block without a setback of its
        // own counts as "refused".
        decide: async (call, signal) => {
          const decision = await decideToolCall(call, this.toolHookHost(), signal);
          if (decision.decision === 'block') this.#adapter.noteSetback(call.tool_use_id, decision.setback ?? 'refused');
          // Asked at each call and not when the gate is built, so a process that serves several
          // turns follows the present answer.
          return this.config.isAnswerHandedOn?.() ? keepHelpersInTurn(call, decision) : decision;
        },
        checkToolPermission: async (toolName, input, toolUseId) => {
          const permission = await this.permissions.checkToolPermission(toolName, input, toolUseId);
          if (!permission.allowed) this.#adapter.noteSetback(toolUseId, 'denied');
          return permission;
        },
        // Uses the variant that tells the owner, as here the text really goes to the model.
        takeSteering: () => this.#deliverSteering(),
        noteOn: (calls) => (this.config.isAnswerHandedOn?.() ? noteOnCommands(calls) : undefined),
        // The abort reason remains after the turn, so the first check is needed: without it,
        // sub-agents that work on between turns would still count as handed off.
        isHandedOff: () => this.#isInTurn && isHandoff(this.#abortReason),
        refusedReads: this.#refusedReads,
        onBackgroundEvent: (event) => this.onBackgroundEvent?.(event),
      },
      userHooks,
    );
  }

  /**
   * Gathers what is known of an error from three places: the SDK's text, the debug log and the
   * last captured API error. The log's entry replaces the text where there is one. A failed
   * authentication is noted first, so that the credentials are marked as refused whatever the
   * mapping yields.
   */
  async #mapSDKError(kind: string, text: string): Promise<AgentEvent> {
    if (kind === 'authentication_failed') this.#auth.noteRefused();
    const logged = await parseApiErrorFromDebugLog(this.#conversation.sessionId);
    const error = mapClaudeSdkAssistantError(kind, {
      actualError: logged ?? { errorType: '', message: text },
      capturedApiError: getLastApiError(this.sessionPath),
      userTurnHadAttachments: this.#lastTurnHadAttachments,
      authType: this.config.authType,
    });
    return { type: 'typed_error', error };
  }

  // Stops and steering.

  isProcessing(): boolean {
    return this.#isInTurn;
  }

  forceAbort(reason: AbortReason = 'user_stop'): void {
    // Set before the process is stopped, because #readToEnd takes a cut-off stream without a
    // reason for a crash.
    this.#abortReason = reason;
    // Stopped for another reason, the turn gives the user's message back when it ends.
    if (reason === 'user_stop') this.#pendingSteerMessage = null;
    // A message that runs again with another source finds what it has started.
    this.#conversation.stop(reason === 'source_activated');
  }

  /** The turn ends once the tool that asks has answered, and what works in the background goes on. */
  override interruptForHandoff(reason: AbortReason): void {
    this.#abortReason = reason;
  }

  /** Goes to the model with the results of its tools. */
  override redirect(message: string): boolean {
    // True means the text was accepted, not that the model has it: if no tool result comes before
    // the turn ends, it goes back as undelivered. A text of exactly MAX_STEERING_LENGTH still
    // passes.
    if (!this.#isInTurn || this.#pendingSteerMessage || message.length > MAX_STEERING_LENGTH) return false;
    this.debug(`Steering mid-stream: "${message.slice(0, 100)}"`);
    this.#pendingSteerMessage = message;
    return true;
  }

  override takeSteering(): string | undefined {
    const message = this.#pendingSteerMessage ?? undefined;
    this.#pendingSteerMessage = null;
    return message;
  }

  /**
   * Reports "steering_taken" only if there was a text. The end of a turn calls takeSteering
   * directly instead, since nothing was delivered then.
   */
  #deliverSteering(): string | undefined {
    const message = this.takeSteering();
    if (message) this.onBackgroundEvent?.({ type: 'steering_taken' });
    return message;
  }

  protected override storedConversation(): Promise<string | undefined> {
    return this.#conversation.storedFile();
  }

  override async startProcess(): Promise<void> {
    // During a turn the process is in use already, and an unavailable fork is left for the next
    // message to recover.
    if (!this.#isInTurn && !isForkUnavailable(this.#conversation.fork)) await this.#conversation.start();
  }

  override releaseIdleProcess(): void {
    if (!this.#isInTurn) this.#conversation.releaseIdleProcess();
  }

  override stopTask(taskId: string): Promise<void> {
    return this.#conversation.stopTask(taskId);
  }

  override stopSubagents(): void {
    this.#conversation.stopSubagents();
  }

  override getSdkSlashCommands(): string[] {
    return this.#offered(this.#adapter.sdkSlashCommands);
  }

  override getSdkSkills(): string[] {
    return this.#offered(this.#adapter.sdkSkills);
  }

  /**
   * Names the conversation withholds are left out of both lists, so the user isn't offered what
   * can't be run.
   */
  #offered(names: string[]): string[] {
    return names.filter((name) => !this.#conversation.withheldCommands.has(name));
  }

  // Single questions, beside the conversation.

  runMiniCompletion(prompt: string): Promise<string | null> {
    const { miniModel } = this.config;
    // Rejects instead of throwing, because the method isn't async and its callers expect to meet
    // errors on the promise.
    if (!miniModel) return Promise.reject(new Error('ClaudeAgent.runMiniCompletion: config.miniModel is required'));
    return runMiniCompletion(prompt, miniModel, this.#oneShotDefaults());
  }

  queryLlm(request: LLMQueryRequest): Promise<LLMQueryResult> {
    // The request's own model wins, then the configured small one, then the default for summaries,
    // so unlike runMiniCompletion this works without a miniModel.
    const model = request.model ?? this.config.miniModel ?? getDefaultSummarizationModel();
    return queryLlm(request, model, this.#oneShotDefaults(), (message) => this.debug(message));
  }

  /**
   * Takes the environment out of the defaults, lets the auth object complete it and puts it back,
   * so single questions use the same credentials as the conversation.
   */
  #oneShotDefaults() {
    const { env, ...executable } = getDefaultOptions(this.config.envOverrides);
    return { ...executable, env: this.#auth.apply(env, this.config.envOverrides) };
  }

  override destroy(): void {
    // An earlier reason is kept, and some reason must stand before the close, or a turn still
    // being read would report the closed process as a failure.
    this.#abortReason ??= 'user_stop';
    this.#conversation.close();
    this.permissions.clear();
    this.#prompt.reset();
    this.onSourcesListChange = undefined;
    this.onConfigValidationError = undefined;
    this.onUsageUpdate = undefined;
    super.destroy();
  }
}

/**
 * A second name for the same class, so instanceof holds whichever name is imported.
 */
export { ClaudeAgent as VeltoAgent };
