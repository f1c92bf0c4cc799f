/*
 * Translates the messages of one SDK conversation into agent events, message by message and in the
 * order they arrive. Text of the main agent waits in a single slot until the stream tells whether
 * tools follow or the answer is done, while tool calls go out as soon as they are known. A
 * sub-agent's messages go around that slot. Results are matched with their calls through state
 * that is replaced at each turn start; the context window, the model and the SDK's lists outlive
 * the turn. At the end of a turn the caller has to flush the slot, since a result leaves it alone.
 */
import { isParentTaskTool } from '@velto/core/tool-names';
import { quote, say, tell } from '../../../i18n/say.ts';
import { BaseEventAdapter } from '../../backend/base-event-adapter.ts';
import type { AgentEvent, AgentEventOf } from '../../backend/events.ts';
import { COMPACTING } from '../../backend/memory-notices.ts';
import { extractToolResults, extractToolStarts, ToolIndex, type ToolUseBlock } from '../../backend/tool-matching.ts';
import { writeDiagnostic } from '../../../utils/debug.ts';
import type {
  SDKAssistantMessage,
  SDKAssistantMessageError,
  SDKMessage,
  SDKPartialAssistantMessage,
  SDKResultMessage,
  SDKToolProgressMessage,
  SdkSystemMessage,
} from '../sdk-types.ts';
import type { RefusedReads } from '../tools/refused-reads.ts';
import { retryStatus } from './api-retry.ts';
import { memoryNotice } from './memory-notice.ts';
import { RepeatedIds } from './repeated-ids.ts';
import { messageTokens, usageOfResult, wholeInput, type MessageTokens } from './turn-usage.ts';
import { buildWindowsSkillsDirError } from './windows-setup-error.ts';

interface ClaudeAdapterCallbacks {
  onDebug?: (message: string) => void;
  /** The message's own text comes along, since the API's answer is often known from nowhere else. */
  mapSDKError: (kind: SDKAssistantMessageError, text: string) => Promise<AgentEvent>;
  /**
   * Gets to see each tool result first and may put another event in its place.
   */
  refusedReads?: RefusedReads;
  /** Where the tool metadata of this session lies. */
  sessionDir?: string;
}

type Block = { type: string; text?: string } & Record<string, unknown>;
type UserLikeMessage = Extract<SDKMessage, { type: 'user' }>;

interface PendingText {
  text: string;
  /** Several messages bear the same one: the SDK sends each content block by itself. */
  messageId: string;
  /**
   * That of the newest piece. If that piece has none, the uuid of an earlier one isn't kept.
   */
  uuid?: string;
  /** The answer ran into the output limit, so the model goes on in its next message, often in mid-sentence. */
  isCutOff?: boolean;
}

const TASK_OUTCOMES: ReadonlySet<string> = new Set(['completed', 'failed', 'stopped']);

type TaskNotification = Extract<SdkSystemMessage, { subtype: 'task_notification' }>;

/** Anything but the three ways to end counts as completed. */
export const taskCompletion = (notification: TaskNotification): AgentEventOf<'task_completed'> => ({
  type: 'task_completed',
  taskId: notification.task_id,
  status: TASK_OUTCOMES.has(notification.status) ? notification.status : 'completed',
  ...(notification.output_file ? { outputFile: notification.output_file } : {}),
  ...(notification.summary ? { summary: notification.summary } : {}),
});

/**
 * Gives undefined for anything but an array, so that a caller can tell a missing list from an
 * empty one and keep what it had.
 */
const texts = (list: unknown): string[] | undefined =>
  Array.isArray(list) ? list.filter((item) => typeof item === 'string') : undefined;

/**
 * Empty text blocks are dropped before joining, so they leave no blank paragraphs: 'a', '' and 'b'
 * become 'a', one empty line and 'b'.
 */
const textOfBlocks = (content: unknown): string =>
  blocksOf(content)
    .filter((block) => block.type === 'text' && block.text)
    .map((block) => block.text)
    .join('\n\n');

/**
 * Content may also be a plain string or missing, and then counts as no blocks.
 */
const blocksOf = (content: unknown) => (Array.isArray(content) ? (content as Block[]) : []);

/** A command such as "/compact" says why it failed in a message that reads like an answer. */
const isFailedCommand = (message: SDKAssistantMessage): boolean =>
  'local_command_source' in message && String(message.local_command_source).startsWith('<local-command-stderr>');

/** Turns the messages of the Claude SDK into the events that every backend speaks. */
export class ClaudeEventAdapter extends BaseEventAdapter {
  readonly #callbacks: ClaudeAdapterCallbacks;
  /**
   * Not replaced at a turn's start, because ids that return are only noticed by comparison with
   * earlier turns.
   */
  readonly #repeatedIds = new RepeatedIds();
  #toolIndex = new ToolIndex();
  /**
   * The calls already made known in this turn. A progress message for one of them must not
   * announce it again.
   */
  #emittedToolStarts = new Set<string>();
  /**
   * The tasks that run now: added when their call is announced, removed when their result comes. A
   * call that names no parent is placed by means of this set.
   */
  #activeParentTools = new Set<string>();
  #pending: PendingText | undefined;
  #isCompacting = false;
  /**
   * Usage of the latest request alone, never a sum, because each request's input contains the
   * whole context again.
   */
  #lastAssistantUsage: MessageTokens | undefined;
  /**
   * The model that answered last. A result may list several models, and this one decides whose
   * context window counts.
   */
  #model: string | undefined;
  /**
   * Only results tell it, so it is kept over turns; otherwise the updates during a turn could not
   * name it.
   */
  #contextWindow: number | undefined;
  #sdkTools: unknown[] = [];
  #sdkSlashCommands: string[] = [];
  #sdkSkills: string[] = [];

  constructor(callbacks: ClaudeAdapterCallbacks) {
    super('claude-adapter');
    this.#callbacks = callbacks;
  }

  get sdkTools() {
    return this.#sdkTools;
  }

  /** The SDK's own, with those of the user and of plugins; empty until its first message. */
  get sdkSlashCommands() {
    return this.#sdkSlashCommands;
  }

  get sdkSkills() {
    return this.#sdkSkills;
  }

  getToolIndex() {
    return this.#toolIndex;
  }

  /**
   * The live set, not a copy: it changes as tasks begin and end, and the next turn has another
   * one.
   */
  getActiveParentTools(): ReadonlySet<string> {
    return this.#activeParentTools;
  }

  updateSessionDir(path: string) {
    // Changes the very object that the constructor was given, so its owner sees the new path too.
    // Tools announced from now on are read with it.
    this.#callbacks.sessionDir = path;
  }

  /** New objects, so that who still reads the last turn's keeps them. */
  protected override onTurnStart() {
    this.#toolIndex = new ToolIndex();
    this.#emittedToolStarts = new Set();
    this.#activeParentTools = new Set();
    this.#pending = undefined;
    this.#isCompacting = false;
    this.#lastAssistantUsage = undefined;
  }

  async adapt(message: SDKMessage): Promise<AgentEvent[]> {
    // Stream events come in great numbers, so they are left out here; the start and stop of a
    // message log themselves further down.
    if (message.type !== 'stream_event') this.#debug(`SDK message: ${kindOf(message)}`);
    // Asked before the switch, so a reset or a finished compaction is reported here and goes no
    // further.
    const notice = memoryNotice(message);
    if (notice) return [notice];
    switch (message.type) {
      case 'assistant':
        // Both null and undefined lead to the main agent's path. The difference still matters
        // there, when the parent of a tool call is sought.
        return message.parent_tool_use_id ? this.subagentSteps(message) : this.#adaptAssistant(message);
      case 'stream_event':
        return this.#adaptStreamEvent(message);
      case 'user':
        return this.#adaptUser(message);
      case 'tool_progress':
        return this.#adaptToolProgress(message);
      case 'result':
        return this.#adaptResult(message);
      case 'system':
        return this.#adaptSystem(message);
      case 'auth_status':
        if (!message.error) return [];
        return [{ type: 'error', ...tell({ message: say('engine.auth.sdk', { reason: message.error }) }) }];
      default:
        this.#debug(`Unhandled SDK message type: ${message.type}`);
        return [];
    }
  }

  /** A sub-agent's text is never streamed and never the answer, so it goes out at once. Its failure is only its own. */
  subagentSteps(message: SDKMessage): AgentEvent[] {
    // Checks type, parent and replay itself, since it can also be called without going through
    // adapt.
    if (message.type !== 'assistant' && message.type !== 'user') return [];
    const parentToolUseId = message.parent_tool_use_id;
    if (!parentToolUseId || ('isReplay' in message && message.isReplay)) return [];
    if (message.type === 'user') return this.#adaptUser(message);
    const text = textOfBlocks(message.message.content);
    const starts = this.#startTools(blocksOf(message.message.content), parentToolUseId);
    // The text goes before the tool starts, whatever the order of the blocks was.
    return text ? [{ type: 'text_complete', text, isIntermediate: true, parentToolUseId }, ...starts] : starts;
  }

  /** The text of a message whose end was never streamed. */
  flushPending(): AgentEventOf<'text_complete'> | undefined {
    // Counts as final, since no stop for tools was seen. The slot is empty afterwards, so a second
    // call gives undefined.
    return this.#takePendingText(false);
  }

  /**
   * The order of the checks matters: a failure comes first, and replays and failed commands leave
   * before usage, tools or text are recorded. The text itself is not among the events returned; it
   * is only held.
   */
  async #adaptAssistant(message: SDKAssistantMessage): Promise<AgentEvent[]> {
    const { content, usage, id, model } = message.message;
    if (message.error) {
      // What the agent had said before the failure goes out first, as final text. The failing
      // message's own text, 'why' in the tests, goes into the error alone and is never shown as an
      // answer.
      const begun = this.flushPending();
      const error = await this.#callbacks.mapSDKError(message.error, textOfBlocks(content));
      return begun ? [begun, error] : [error];
    }
    if ('isReplay' in message && message.isReplay) return [];
    const text = textOfBlocks(content);
    if (isFailedCommand(message)) return [{ type: 'error', ...tell({ message: quote(text) }) }];
    const tokens = usage ? messageTokens(usage) : undefined;
    // The SDK's own messages, such as the answer to "/cost", have used nothing and say nothing about the context.
    const events = tokens && wholeInput(tokens) > 0 ? [this.#recordUsage(tokens, model)] : [];
    const starts = this.#startTools(blocksOf(content), message.parent_tool_use_id);
    // A message with nothing but tool calls leaves the held text as it is, so the message_delta
    // that follows can still release it as intermediate.
    if (text) this.#holdText(text, id, message.uuid);
    return [...events, ...starts];
  }

  /**
   * Replaces the previous request's counts. With 10 fresh, 100 cached and 5 newly cached tokens
   * the event says 115, and the window is left out until a result has named it.
   */
  #recordUsage(tokens: MessageTokens, model: string): AgentEvent {
    this.#lastAssistantUsage = tokens;
    this.#model = model;
    const contextWindow = this.#contextWindow;
    return {
      type: 'usage_update',
      usage: { inputTokens: wholeInput(tokens), ...(contextWindow && { contextWindow }) },
    };
  }

  /**
   * Text after a cut-off is joined without a gap, 'Once up' and 'on a time' giving 'Once upon a
   * time'. A further block of the same message becomes a new paragraph. Text of any other message
   * takes the place of what was held. The new entry is not marked as cut off, so the next stop
   * reason decides afresh.
   */
  #holdText(text: string, messageId: string, uuid: string | undefined) {
    const begun = this.#pending;
    let earlier = '';
    if (begun?.isCutOff) earlier = begun.text;
    else if (begun?.messageId === messageId) earlier = `${begun.text}\n\n`;
    this.#pending = { text: earlier + text, messageId, ...(uuid ? { uuid } : {}) };
  }

  #takePendingText(isIntermediate: boolean): AgentEventOf<'text_complete'> | undefined {
    const pending = this.#pending;
    // Emptied before anything is returned, so that each text goes out once.
    this.#pending = undefined;
    if (!pending) return undefined;
    return {
      type: 'text_complete',
      text: pending.text,
      isIntermediate,
      ...this.#place(),
      ...(pending.uuid ? { sdkMessageUuid: pending.uuid } : {}),
    };
  }

  #adaptStreamEvent({ event, parent_tool_use_id: parent }: SDKPartialAssistantMessage): AgentEvent[] {
    // From a sub-agent's stream only the start of a block is of use, since its text arrives whole.
    // Its message_delta would otherwise release the main agent's held text.
    if (parent && event.type !== 'content_block_start') return [];
    switch (event.type) {
      case 'message_start':
        this.#debug('stream_event: message_start');
        // While a cut-off answer waits for its rest, the id stays the old one, so both halves
        // belong to the same turn for whoever reads the events.
        if (event.message.id && !this.#pending?.isCutOff) this.currentTurnId = event.message.id;
        return [];
      case 'message_stop':
        this.#debug('stream_event: message_stop');
        return [];
      case 'message_delta': {
        // Keeps the text back, because the next message continues it. With nothing held there is
        // nothing to mark, and the code below gives no event.
        if (event.delta.stop_reason === 'max_tokens' && this.#pending) {
          this.#pending.isCutOff = true;
          return [];
        }
        // A stop for tools means that more will follow, so the text is only a remark on the way;
        // any other reason makes it the answer.
        const complete = this.#takePendingText(event.delta.stop_reason === 'tool_use');
        return complete ? [complete] : [];
      }
      case 'content_block_delta':
        // Pieces of a tool's input are passed over, as the assistant message brings the input
        // complete.
        if (event.delta.type !== 'text_delta') return [];
        return [{ type: 'text_delta', text: event.delta.text, ...this.#place() }];
      case 'content_block_start': {
        const block = event.content_block;
        if (block.type !== 'tool_use') return [];
        // The notice about repeated ids goes before the start that gave rise to it. At this point
        // the input is usually still empty; the call is announced again once it is known.
        return [
          ...this.#repeatedIds.note(block.id, parent),
          ...this.#startTool(block.id, block.name, block.input, parent),
        ];
      }
      default:
        return [];
    }
  }

  #startTool(id: string, name: string, input: unknown, parent: string | null): AgentEvent[] {
    const block: ToolUseBlock = { type: 'tool_use', id, name, input: (input as Record<string, unknown>) ?? {} };
    return this.#startTools([block], parent);
  }

  /**
   * Each announcement runs through here, whether it comes from a stream, a finished message or a
   * progress report, so that all share the same record of ids and none is repeated without news.
   */
  #startTools(blocks: { type: string }[], parent: string | null | undefined): AgentEvent[] {
    const starts = extractToolStarts(blocks, parent, {
      toolIndex: this.#toolIndex,
      emittedToolStartIds: this.#emittedToolStarts,
      activeParentTools: this.#activeParentTools,
      ...this.#place(),
      sessionDir: this.#callbacks.sessionDir,
    });
    // Done once the starts have been extracted, so this step doesn't offer a task as parent to the
    // calls that stand beside it. A second announcement adds the same id and changes nothing.
    for (const { toolName, toolUseId } of starts)
      if (isParentTaskTool(toolName)) this.#activeParentTools.add(toolUseId);
    return starts;
  }

  #adaptUser(message: UserLikeMessage): AgentEvent[] {
    if ('isReplay' in message && message.isReplay) return [];
    if (message.tool_use_result === undefined && !message.message) return [];
    const events = extractToolResults(
      blocksOf(message.message?.content),
      message.parent_tool_use_id,
      message.tool_use_result,
      { toolIndex: this.#toolIndex, ...this.#place() },
    ).map((event) => {
      if (event.type !== 'tool_result') return event;
      // Without refusedReads, or when it has no other event to offer, the result goes on as it
      // came.
      return this.withSetback(this.#callbacks.refusedReads?.settle(event) ?? event);
    });
    // A finished task has to leave the set, or later calls that name no parent would be put under
    // it, and a second running task would look like two.
    for (const event of events) {
      if (event.type === 'tool_result' && event.toolName && isParentTaskTool(event.toolName)) {
        this.#activeParentTools.delete(event.toolUseId);
      }
    }
    return events;
  }

  /**
   * Also makes up for a start that was never seen: a tool that reports progress under an unknown
   * id is announced with empty input.
   */
  #adaptToolProgress(message: SDKToolProgressMessage): AgentEvent[] {
    const { tool_use_id: id, parent_tool_use_id: parent, elapsed_time_seconds: elapsedSeconds, heartbeat } = message;
    // A hook that waits for the user: the call itself has not begun.
    if (heartbeat && id.startsWith('hook-')) return [];
    const turn = this.#place();
    // The time is credited to the parent where there is one: a Read 't' inside 'p' moves the clock
    // of 'p'. Zero seconds count as progress; only a missing time gives no event.
    const progress: AgentEvent[] =
      elapsedSeconds === undefined ? [] : [{ type: 'task_progress', toolUseId: parent || id, elapsedSeconds, ...turn }];
    // A heartbeat's own id names no call.
    return heartbeat || this.#emittedToolStarts.has(id)
      ? progress
      : [...progress, ...this.#startTool(id, message.tool_name, {}, parent)];
  }

  /**
   * Ends the turn with a complete event in either case. After a failure the error stands before
   * it, so the usage is reported all the same.
   */
  #adaptResult(result: SDKResultMessage): AgentEvent[] {
    const errors = 'errors' in result ? result.errors : undefined;
    writeDiagnostic(
      `[ClaudeAdapter] result message: subtype=${result.subtype}, errors=${errors ? JSON.stringify(errors) : 'none'}\n`,
    );
    const usage = usageOfResult(result, this.#lastAssistantUsage, this.#model);
    // A result that names no window must not wipe out the one already known.
    this.#contextWindow = usage.contextWindow ?? this.#contextWindow;
    const complete: AgentEvent = { type: 'complete', usage };
    if (result.subtype === 'success') return [complete];
    const text = errors?.join(', ');
    // An empty list of errors joins to an empty string, which, like a missing list, leads to the
    // general message.
    const message = text ? quote(text) : say('engine.turn.queryFailed');
    return [buildWindowsSkillsDirError(message.words) ?? { type: 'error', ...tell({ message }) }, complete];
  }

  #adaptSystem(message: SdkSystemMessage): AgentEvent[] {
    switch (message.subtype) {
      case 'init':
        this.#rememberInit(message);
        return [];
      case 'status': {
        // The SDK says this again every half minute while it compacts.
        const isNews = message.status === 'compacting' && !this.#isCompacting;
        // Set only after the line above has compared with the old value. Any status but
        // 'compacting' ends the compaction, so the next one is announced again.
        this.#isCompacting = message.status === 'compacting';
        return isNews ? [COMPACTING] : [];
      }
      case 'api_retry':
        return [retryStatus(message)];
      case 'informational':
        return informationOf(message);
      case 'model_refusal_fallback':
        // Passed as a warning, because content of the level 'info' would be dropped.
        return informationOf({ content: message.content, level: 'warning' });
      case 'task_notification':
        return this.#adaptTaskNotification(message);
      default:
        return [];
    }
  }

  /**
   * A list that is absent or malformed leaves the previous one in place, whereas an empty one
   * replaces it.
   */
  #rememberInit(message: Extract<SdkSystemMessage, { subtype: 'init' }>) {
    if (Array.isArray(message.tools)) {
      this.#sdkTools = message.tools;
      this.#debug(`SDK init: captured ${message.tools.length} tools`);
    }
    this.#sdkSlashCommands = texts(message.slash_commands) ?? this.#sdkSlashCommands;
    this.#sdkSkills = texts(message.skills) ?? this.#sdkSkills;
  }

  #adaptTaskNotification(message: TaskNotification): AgentEvent[] {
    // Without the id nobody could tell which task has ended.
    if (!message.task_id) {
      this.#debug('[EventAdapter] task_notification missing task_id, skipping');
      return [];
    }
    return [{ ...taskCompletion(message), ...this.#place() }];
  }

  /**
   * Returns an object to spread, so that an event has no turnId key at all while no id is known.
   */
  #place() {
    return this.currentTurnId ? { turnId: this.currentTurnId } : {};
  }

  #debug(message: string) {
    this.#callbacks.onDebug?.(message);
  }
}

/** Such as that a message was declined, and that the model no longer knows it. */
function informationOf({
  content,
  level,
}: Pick<Extract<SdkSystemMessage, { subtype: 'informational' }>, 'content' | 'level'>): AgentEvent[] {
  // Mere information is not shown. Of the rest, a warning keeps its level and any other level goes
  // out as 'info'.
  if (level === 'info' || !content) return [];
  return [{ type: 'info', ...tell({ message: quote(content) }), level: level === 'warning' ? 'warning' : 'info' }];
}

function kindOf(message: SDKMessage): string {
  const isToolResult = message.type === 'user' && 'tool_use_result' in message;
  return isToolResult ? `user (tool_result for ${message.parent_tool_use_id})` : message.type;
}
