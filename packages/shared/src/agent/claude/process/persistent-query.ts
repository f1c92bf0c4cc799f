import { query } from '../sdk.ts';
import { onAgentProcess } from '@velto/session-tools-core/runtime/agent-processes';
import { debug } from '../../../utils/debug.ts';
import { memoryNotice } from '../turn/memory-notice.ts';
import { createPushableInputStream, type PushableInputStream } from './pushable-stream.ts';
import type {
  SDKMessage,
  SDKResultMessage,
  SdkQuery,
  SdkQueryOptions,
  SDKUserMessage,
  SlashCommand,
} from '../sdk-types.ts';

interface PersistentQueryHost {
  /** The id by which the conversation can be resumed. */
  onSessionId(id: string): void;
  onBetweenTurns(message: SDKMessage): void;
  /** What a stopped turn had used, of which its reader hears nothing any more. */
  onStopped(result: SDKResultMessage): void;
  /** The process began a turn that nobody asked for; its messages are kept for the next reader. */
  onUnpromptedTurn(): void;
  /** The process serves no more turns; its program may take a moment longer to exit. */
  onEnded(reason: string, exited: Promise<void>): void;
}

type LiveTask = Extract<SDKMessage, { subtype: 'background_tasks_changed' }>['tasks'][number];

interface Turn {
  /** Names the user message; results say which messages they answer. A turn of the SDK's own has none. */
  uuid?: string;
  channel: PushableInputStream<SDKMessage>;
}

/**
 * A process that doesn't end its turn in this time is ended with it, and so are the commands that earlier answers left
 * running. On a busy machine a sound one has taken more than two seconds.
 */
const STOP_LIMIT_MS = 4000;

/**
 * One process of the executable, which serves many turns: its prompt is a stream that stays open. One reader takes its
 * messages at all times, so that its output never backs up, and hands them to the turn that runs.
 */
export class PersistentQuery {
  readonly #host: PersistentQueryHost;
  readonly #input = createPushableInputStream<SDKUserMessage>();
  readonly #controller = new AbortController();
  readonly #query: SdkQuery;
  #exited = Promise.resolve();
  #turn: Turn | null = null;
  #stopping: { uuid?: string; isAnswered?: boolean; over: Promise<void>; settle: () => void } | null = null;
  #unheard: SDKMessage[] = [];
  #isEnded = false;
  #failure: Error | undefined;
  #liveTasks: LiveTask[] = [];
  /** The shells of earlier answers, which a stop leaves running. */
  #shellsBefore: string[] = [];

  constructor(options: SdkQueryOptions, host: PersistentQueryHost) {
    this.#host = host;
    const stopListening = onAgentProcess((child) => {
      this.#exited = new Promise((resolve) => child.once('exit', () => resolve()).once('error', () => resolve()));
    });
    try {
      this.#query = query({ prompt: this.#input.stream, options: { ...options, abortController: this.#controller } });
    } finally {
      stopListening();
    }
    void this.#consume();
  }

  get isEnded() {
    return this.#isEnded;
  }

  /** What broke the process, when it ended by itself. */
  get failure() {
    return this.#failure;
  }

  /** Sub-agents and shells that go on between turns; they would die with the process. */
  get hasLiveTasks() {
    return this.#liveTasks.length > 0 || this.hasUnpromptedTurn;
  }

  get #shells() {
    return this.#liveTasks.filter((task) => task.task_type === 'local_bash').map((task) => task.task_id);
  }

  /** What the sub-agents at work in the background were asked for. */
  get helpers(): string[] {
    if (this.#isEnded) return [];
    return this.#liveTasks.flatMap((task) => (task.task_type === 'local_bash' ? [] : task.description));
  }

  get hasUnpromptedTurn() {
    return this.#unheard.length > 0;
  }

  /** Something in the process is at work with the model, and not only a shell. */
  get asksModel() {
    return this.hasUnpromptedTurn || this.helpers.length > 0;
  }

  /** The turn's messages up to its result, after those of an unprompted turn that nobody has read. */
  beginTurn(message: SDKUserMessage): AsyncIterable<SDKMessage> {
    const uuid = crypto.randomUUID();
    if (!this.#isEnded) this.#input.push({ ...message, uuid });
    return this.#open(uuid);
  }

  /** The messages of the turn that the process began by itself, up to its result. */
  followUnpromptedTurn(): AsyncIterable<SDKMessage> | undefined {
    return this.hasUnpromptedTurn ? this.#open() : undefined;
  }

  /** The model that the process would ask next. */
  async currentModel(): Promise<string> {
    return (await this.#query.getContextUsage({ detail: 'summary' })).model;
  }

  /** None when the process fails, which the turn that follows will tell. */
  commands(): Promise<SlashCommand[]> {
    return this.#query.supportedCommands().catch(() => []);
  }

  /**
   * Ends the turn at its next result, and sub-agents with it; the process lives on. `perTaskStopAffordance` would spare
   * them, but the SDK tells the model of each task that is then stopped alone, and so a stop would set it to work
   * again.
   */
  interrupt(): void {
    this.#query.interrupt().catch((error: unknown) => debug('[ClaudeAgent] interrupt failed:', error));
  }

  stopTask(taskId: string): Promise<void> {
    return this.#query.stopTask(taskId);
  }

  /** For changes that must not cost the running background tasks. */
  get live(): Pick<SdkQuery, 'applyFlagSettings' | 'setModel' | 'setMaxThinkingTokens' | 'setMcpServers'> {
    return this.#query;
  }

  /**
   * Ends the turn's stream at once and the process soon after, unless shells still run there that earlier turns have
   * left in the background; with `keepsShells`, also those of this one. Resolves when the conversation on disk is
   * whole, so that the next process can continue it: ended outright, this one would go on for two seconds, with tools
   * and all.
   */
  async stop(keepsShells = false): Promise<void> {
    if (this.#stopping) return this.#stopping.over;
    if (this.hasUnpromptedTurn) this.#open();
    const turn = this.#endTurn();
    if (turn && !this.#isEnded) {
      const { promise: over, resolve } = Promise.withResolvers<void>();
      const timer = setTimeout(() => this.teardown('consumer-exit'), STOP_LIMIT_MS);
      const settle = () => {
        clearTimeout(timer);
        this.#stopping = null;
        resolve();
      };
      this.#stopping = { uuid: turn.uuid, over, settle };
      this.interrupt();
      await over;
    } else if (this.helpers.length > 0) {
      // Ended one by one they would wake the model, and so they would in the last moments of their process.
      this.interrupt();
    }
    const kept = this.#shells.filter((id) => !turn || keepsShells || this.#shellsBefore.includes(id));
    if (kept.length === 0) return this.teardown('consumer-exit');
    if (!turn) return;
    for (const { task_id: id } of this.#liveTasks) {
      if (!kept.includes(id))
        this.stopTask(id).catch((error: unknown) => debug('[ClaudeAgent] A task goes on:', error));
    }
  }

  /** Every step is guarded: one that fails must not keep the process alive. */
  teardown(reason: string): void {
    if (this.#isEnded) return;
    this.#isEnded = true;
    debug(`[bg-lifecycle] teardownPersistentQuery (${reason})`);
    this.#input.end();
    this.#controller.abort();
    this.#endTurn();
    this.#stopping?.settle();
    this.#host.onEnded(reason, this.#exited);
  }

  #open(uuid?: string): AsyncIterable<SDKMessage> {
    const channel = createPushableInputStream<SDKMessage>();
    this.#turn = { uuid, channel };
    this.#shellsBefore = this.#shells;
    for (const message of this.#unheard.splice(0)) this.#route(message);
    if (this.#isEnded) this.#endTurn();
    return channel.stream;
  }

  #endTurn(): Turn | null {
    const turn = this.#turn;
    this.#turn = null;
    turn?.channel.end();
    return turn;
  }

  async #consume(): Promise<void> {
    try {
      for await (const message of this.#query) {
        if (message.type === 'system') this.#noteSystem(message);
        this.#route(message);
      }
    } catch (error) {
      if (!this.#isEnded) this.#failure = error instanceof Error ? error : new Error(String(error));
      debug('[bg-lifecycle] persistent consumer error:', error);
    }
    this.teardown('consumer-exit');
  }

  #route(message: SDKMessage): void {
    if (this.#stopping) {
      // What a stopped command has done to the agent's memory stays done, and a task that ended meanwhile has ended.
      if (memoryNotice(message) || endsTask(message)) this.#host.onBetweenTurns(message);
      if (message.type === 'result' && answers(message, this.#stopping.uuid)) {
        this.#stopping.isAnswered = true;
        this.#host.onStopped(message);
      }
      // Not before: for a task that had ended in the turn, the SDK begins one more at once.
      if (isIdle(message) && this.#stopping.isAnswered) this.#stopping.settle();
      return;
    }
    if (!this.#turn) return this.#routeBetweenTurns(message);
    // What the SDK said by itself before it took up the user's message is part of this turn; its end is not.
    if (message.type === 'result' && !answers(message, this.#turn.uuid)) return;
    this.#turn.channel.push(message);
    if (message.type === 'result') this.#endTurn();
  }

  #routeBetweenTurns(message: SDKMessage): void {
    if (this.hasUnpromptedTurn) return void this.#unheard.push(message);
    if (!beginsTurn(message) || this.#isEnded) return this.#host.onBetweenTurns(message);
    this.#unheard.push(message);
    this.#host.onUnpromptedTurn();
  }

  #noteSystem(message: Extract<SDKMessage, { type: 'system' }>): void {
    if (message.subtype === 'background_tasks_changed') {
      this.#liveTasks = message.tasks.filter((task) => !task.ambient);
    }
    if (message.subtype !== 'init') return;
    this.#host.onSessionId(message.session_id);
    // Stopped before the process had read the message, or another turn follows: only now there is one to interrupt.
    if (this.#stopping) this.interrupt();
  }
}

const endsTask = (message: SDKMessage) => message.type === 'system' && message.subtype === 'task_notification';

const isIdle = (message: SDKMessage) =>
  message.type === 'system' && message.subtype === 'session_state_changed' && message.state === 'idle';

const beginsTurn = (message: SDKMessage) => message.type === 'system' && message.subtype === 'init';

/** The SDK also runs turns of its own, when a background task ends; their results belong to nobody's message. */
function answers(result: SDKResultMessage, uuid: string | undefined): boolean {
  if (uuid === undefined) return true;
  const answered = result.user_message_uuids ?? (result.user_message_uuid ? [result.user_message_uuid] : []);
  if (answered.length > 0) return answered.includes(uuid);
  return result.origin?.kind !== 'task-notification';
}
