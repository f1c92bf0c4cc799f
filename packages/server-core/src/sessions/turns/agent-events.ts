/*
 * Turns the events of an agent's stream into changes of the session's messages and into notices
 * for the clients. `applyAgentEvent` picks the handler for the event's type; the handler updates
 * the session and leaves effects beyond it to the host. Reply text gathers in `session.streaming`
 * until `text_complete` stores it, or `completeStreaming` does when the turn is cut short. The two
 * predicates at the end classify events for callers, for instance to decide when to persist.
 */
import type { Message } from '@velto/core/index';
import { afterBackgrounding, endsRetry, isOpenTool, reportsFailure } from '@velto/core/message-rules';
import type { AgentEvent, AgentEventOf, TurnUsage } from '@velto/shared/agent/backend/types';
import { parseError, type TypedError } from '@velto/shared/agent/errors';
import type { SessionEventType } from '@velto/shared/protocol/sessions';
import { quote } from '@velto/shared/i18n/say';
import type { EmittedFields } from '../events.ts';
import { completeTask, completeTool, createMessage, findTool, withReply } from '../records/message-records.ts';
import type { ManagedSession } from '../types.ts';

/** What the stream of a turn causes outside the session's messages. */
export interface AgentEventHost {
  emit<Type extends SessionEventType>(type: Type, fields: EmittedFields[Type]): void;
  queueDelta(text: string, turnId?: string): void;
  displayMeta(toolName: string, input: Record<string, unknown>): Message['toolDisplayMeta'];
  /** The backend knows the stored reply under that id. */
  anchorReply(messageId: string, sdkMessageUuid: string): void;
  taskBackgrounded(event: AgentEventOf<'task_backgrounded'>): void;
  shellBackgrounded(event: AgentEventOf<'shell_backgrounded'>): void;
  taskProgress(toolUseId: string, elapsedSeconds: number): void;
  taskCompleted(event: AgentEventOf<'task_completed'>): void;
  compactionCompleted(): void;
  memoryCleared(): void;
  /** True when the turn's message is sent again with fresh credentials, so that the failure is not shown. */
  retryAfterAuthFailure(code: string): boolean;
  /** What the user can do about it, as far as it depends on the connection. */
  withWayOut(error: TypedError): TypedError;
  sourceActivated(): void;
  steerUndelivered(message: string): void;
  addUsage(usage: TurnUsage): void;
}

/**
 * Mapped over the event types, so a new type of event does not compile until it has a handler.
 */
type Handlers = {
  [Type in AgentEvent['type']]: (session: ManagedSession, event: AgentEventOf<Type>, host: AgentEventHost) => void;
};

/**
 * Codes for which the host is asked to run the turn again. It may refuse, and the error is then
 * shown like others.
 */
const AUTH_FAILURES: ReadonlySet<string> = new Set(['invalid_api_key', 'invalid_credentials', 'expired_oauth_token']);

const handlers: Handlers = {
  // Deltas with the same `turnId` add up: 'Wor' and 'king' become 'Working'. `previousId` keeps
  // the message that was last when the reply began, and `completeText` hands it to `withReply`
  // with the rest of the record.
  text_delta(session, { text, turnId, parentToolUseId }, host) {
    const streaming = session.streaming;
    if (streaming && streaming.turnId === turnId) streaming.text += text;
    else session.streaming = { text, previousId: session.messages.at(-1)?.id, turnId, parentToolUseId };
    host.queueDelta(text, turnId);
  },

  text_complete(session, { text, isIntermediate, turnId, parentToolUseId, sdkMessageUuid }, host) {
    // Text of a subagent that is not the one streaming must leave `session.streaming` alone, or
    // the reply still arriving would lose its beginning.
    if (parentToolUseId && parentToolUseId !== session.streaming?.parentToolUseId) {
      return addSubagentText(session, { text, isIntermediate: true, turnId, parentToolUseId }, host);
    }
    // An empty final text falls back on the deltas received so far. If there were none either, no
    // message is made.
    const content = text || session.streaming?.text || '';
    if (content) {
      const { id } = completeText(session, { text: content, isIntermediate, turnId, parentToolUseId }, host);
      // A fork between a tool call and its result would be no conversation that a model accepts.
      if (sdkMessageUuid && !isIntermediate && !parentToolUseId) host.anchorReply(id, sdkMessageUuid);
    }
    // Cleared even when nothing was stored; otherwise a later `completeStreaming` would store the
    // same text a second time.
    session.streaming = undefined;
  },

  tool_start(session, event, host) {
    const { toolName, toolUseId, input, intent, displayName, turnId, parentToolUseId } = event;
    const fields = {
      toolInput: input,
      toolIntent: intent,
      toolDisplayName: displayName,
      toolDisplayMeta: host.displayMeta(toolName, input),
      turnId,
      parentToolUseId,
    };
    // An open call is updated. A finished one without input was made by an early result and gets
    // its input now, while its status stays, since `fields` holds none. A finished call that has
    // its input is left alone, and a new record is made.
    let tool = findTool(session.messages, toolUseId);
    // The complete input arrives in a second event for the same call, which a result can overtake.
    if (tool && (isOpenTool(tool) || !tool.toolInput)) Object.assign(tool, fields, { toolName });
    else {
      const label = `Running ${toolName}...`;
      tool = createMessage('tool', label, { toolName, toolUseId, toolStatus: 'executing', ...fields });
      session.messages.push(tool);
    }
    // On a second event for the same call this is still the time of the first, as the record is
    // reused.
    host.emit('tool_start', { toolUseId, toolName, ...fields, timestamp: tool.timestamp });
  },

  tool_result(session, { toolUseId, toolName, result, isError, setback, turnId, parentToolUseId }, host) {
    let tool = findTool(session.messages, toolUseId);
    // The result came before its start. The record has no `toolInput`, which is how `tool_start`
    // recognizes it later and completes it.
    if (!tool) {
      tool = createMessage('tool', '', { toolUseId, toolName, turnId, parentToolUseId });
      session.messages.push(tool);
    }
    // Clients get the verdict of `reportsFailure`, which looks at the result as well, while
    // `completeTool` receives the flag as reported.
    const failed = reportsFailure({ result, isError });
    completeTool(session.messages, tool, { result, isError, setback });
    const fields = { toolUseId, toolName, result, isError: failed, setback, turnId, parentToolUseId };
    host.emit('tool_result', { ...fields, timestamp: tool.timestamp });
  },

  task_backgrounded(session, event, host) {
    const tool = findTool(session.messages, event.toolUseId);
    // Without a matching record the host and the clients are told all the same, so the task is not
    // lost to them.
    if (tool) Object.assign(tool, afterBackgrounding({ taskId: event.taskId }));
    host.taskBackgrounded(event);
    const { type: _type, ...fields } = event;
    host.emit('task_backgrounded', fields);
  },

  shell_backgrounded(session, event, host) {
    const { toolUseId, shellId, intent, turnId } = event;
    const tool = findTool(session.messages, toolUseId);
    if (tool) Object.assign(tool, afterBackgrounding({ shellId }));
    host.shellBackgrounded(event);
    host.emit('shell_backgrounded', { toolUseId, shellId, intent, turnId });
  },

  // The messages stay as they are; just the clients hear of it.
  shell_killed(_session, { shellId }, host) {
    host.emit('shell_killed', { shellId });
  },

  task_progress(session, { toolUseId, elapsedSeconds, turnId }, host) {
    const tool = findTool(session.messages, toolUseId);
    // Progress does not count in `changesHistory`, so this figure reaches the disk with the next
    // change that does.
    if (tool) tool.elapsedSeconds = elapsedSeconds;
    host.taskProgress(toolUseId, elapsedSeconds);
    host.emit('task_progress', { toolUseId, elapsedSeconds, turnId });
  },

  task_completed(session, event, host) {
    const { taskId, status, summary, outputFile, turnId } = event;
    // Goes by the task id and not by the id of the tool call, which this event does not use here.
    completeTask(session.messages, taskId, status, summary);
    host.taskCompleted(event);
    host.emit('task_completed', { taskId, status, summary, outputFile, turnId });
  },

  usage_update(_session, { usage }, host) {
    // Passed on to the clients and not added up; usage is added when `complete` reports it.
    host.emit('usage_update', { tokenUsage: usage });
  },

  status(session, { message, said, isRetry, statusType: kind }, host) {
    const statusType = isRetry ? 'retrying' : kind;
    session.currentStatus = { message, said, statusType };
    // A retry shows as the current status but leaves no record, so repeated attempts do not fill
    // the history. It is sent without a timestamp, as there is no message to take one from.
    if (isRetry) return host.emit('status', { message, said, statusType });
    const status = createMessage('status', message, { said, statusType });
    session.messages.push(status);
    host.emit('status', { message, said, statusType, timestamp: status.timestamp });
  },

  info(session, { message, said, level, statusType }, host) {
    const isCompacted = statusType === 'compaction_complete';
    const isCleared = statusType === 'memory_cleared';
    const record = createMessage('info', message, { said, infoLevel: level, statusType });
    // Windows turn the line that announced the compaction into its notice, in the same place.
    const announced = isCompacted && session.messages.findLast((entry) => entry.statusType === 'compacting');
    // The announcement takes over the notice's fields but keeps its id and time. Its `statusType`
    // is then no longer 'compacting', so a later compaction cannot match it again.
    if (announced) Object.assign(announced, { ...record, id: announced.id, timestamp: announced.timestamp });
    else session.messages.push(record);
    if (isCompacted) session.currentStatus = undefined;
    // With a level, there was nothing to compact.
    if ((isCompacted && !level) || isCleared) resetContextSize(session);
    // Comes before the host is called, so that whatever it does finds the session already reset.
    if (isCleared) forget(session);
    if (isCompacted) host.compactionCompleted();
    if (isCleared) host.memoryCleared();
    host.emit('info', { message, said, level, statusType, timestamp: record.timestamp });
  },

  error(session, { message, said }, host) {
    // This event carries no code, so one is derived from its text; `typed_error` brings its own.
    const { code } = parseError(new Error(message));
    if (AUTH_FAILURES.has(code) && host.retryAfterAuthFailure(code)) return;
    // The partial reply is stored and announced first, so clients receive it before the error that
    // ended it.
    completeStreaming(session, host);
    const error = createMessage('error', message, { said });
    session.messages.push(error);
    host.emit('error', { error: message, said, timestamp: error.timestamp });
  },

  typed_error(session, { error: reported }, host) {
    if (AUTH_FAILURES.has(reported.code) && host.retryAfterAuthFailure(reported.code)) return;
    // Asked for after the retry was ruled out, since an error that is not shown needs no way out.
    const error = host.withWayOut(reported);
    completeStreaming(session, host);
    // An empty part is left out along with its colon: a title 'Offline' without a message gives
    // 'Offline', not 'Offline: '.
    const { words: content } = quote([error.title, error.message].filter(Boolean).join(': '));
    const message = createMessage('error', content, {
      said: error.said,
      errorCode: error.code,
      errorTitle: error.title,
      errorDetails: error.details,
      errorOriginal: error.originalError,
      errorCanRetry: error.canRetry,
      errorIsUnexplained: error.isUnexplained,
      errorActions: error.actions,
    });
    session.messages.push(message);
    host.emit('typed_error', { error, timestamp: message.timestamp });
  },

  source_activated(_session, { sourceSlug }, host) {
    // The host may arrange for the message to run again, so clients learn first which source is
    // the cause.
    host.emit('source_activated', { sourceSlug });
    host.sourceActivated();
  },

  steer_undelivered(_session, { message }, host) {
    host.steerUndelivered(message);
  },

  complete(_session, { usage }, host) {
    // The turn does not end here: `Turns` ends it when the stream has run out, and sends the
    // clients their 'complete' then.
    if (usage) host.addUsage(usage);
  },
};

/** Applies one event of a turn's stream to the session's messages and tells the clients. */
export function applyAgentEvent(session: ManagedSession, event: AgentEvent, host: AgentEventHost): void {
  // Has to precede the handler: the status handler sets a new `currentStatus`, which must be
  // judged against the next event and not against the one that brought it.
  if (endsRetry(session.currentStatus, event)) session.currentStatus = undefined;
  // TypeScript cannot tie the looked-up handler to the type of this very event; the `Handlers`
  // type guarantees that they match.
  (handlers[event.type] as (session: ManagedSession, event: AgentEvent, host: AgentEventHost) => void)(
    session,
    event,
    host,
  );
}

/**
 * Everything but `text` says where the text belongs; it goes unchanged into both the record and
 * the event.
 */
interface Text {
  text: string;
  isIntermediate?: boolean;
  turnId?: string;
  parentToolUseId?: string;
}

function completeText(session: ManagedSession, { text, ...place }: Text, host: Pick<AgentEventHost, 'emit'>): Message {
  const message = createMessage('assistant', text, place);
  // `withReply` returns the list to use from now on, so a reference to the earlier array may be
  // out of date afterwards.
  session.messages = withReply(session.messages, message, session.streaming);
  session.lastMessageAt = message.timestamp;
  host.emit('text_complete', { text, ...place, messageId: message.id, timestamp: message.timestamp });
  return message;
}

/** The agent's own reply may be arriving at the same time, and goes on. */
function addSubagentText(session: ManagedSession, { text, ...place }: Text, host: Pick<AgentEventHost, 'emit'>): void {
  // Goes to the end of the list and touches neither `streaming` nor `lastMessageAt`, which follow
  // the main reply.
  const message = createMessage('assistant', text, place);
  session.messages.push(message);
  host.emit('text_complete', { text, ...place, messageId: message.id, timestamp: message.timestamp });
}

/** Keeps the part of a reply that arrived before its turn was cut short, as the windows do. */
export function completeStreaming(session: ManagedSession, host: Pick<AgentEventHost, 'emit'>): void {
  const { streaming } = session;
  // Makes repeated calls harmless. Stopping a turn calls this at the request and again at the end,
  // and the second call finds nothing left to store.
  if (!streaming) return;
  const { text, turnId, parentToolUseId } = streaming;
  completeText(session, { text, turnId, parentToolUseId }, host);
  session.streaming = undefined;
}

/** Windows would go on offering to compact what is empty or was just compacted. */
function resetContextSize(session: ManagedSession): void {
  // Replaces the object and keeps its other figures. A session without usage so far stays without
  // it.
  if (session.tokenUsage) session.tokenUsage = { ...session.tokenUsage, inputTokens: 0, contextTokens: 0 };
}

/** What the agent was still to be told of an earlier conversation was cleared with its memory. */
function forget(session: ManagedSession): void {
  // Marked as applied, and not merely removed, so that neither the branch's seed nor a transferred
  // summary is offered to the agent again.
  session.branchSeedApplied = true;
  session.branchSeedFromMessageId = undefined;
  session.transferredSessionSummaryApplied = true;
}

/** Changes that a restart must not lose; deltas and usage figures are not among them. */
export const changesHistory = ({ type }: AgentEvent): boolean =>
  type !== 'text_delta' && type !== 'usage_update' && type !== 'status' && type !== 'task_progress';

/** After it the agent only says good-bye. */
export const endsTurn = (event: AgentEvent): boolean =>
  event.type === 'error' ||
  event.type === 'typed_error' ||
  (event.type === 'text_complete' && !event.isIntermediate && !event.parentToolUseId);
