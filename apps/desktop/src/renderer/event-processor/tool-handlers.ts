/*
 * Keeps one message for each tool call and moves it through its life: started, perhaps sent to the
 * background, finished. Events find their message by `toolUseId`, except the end of a background
 * task, which goes by `taskId`. Starts and results may arrive in either order, so both can create
 * the message. What a result does to a message is decided by the shared message rules.
 */
import type { Message } from '@velto/core/index';
import {
  afterBackgrounding,
  afterParentResult,
  afterTaskEnd,
  afterToolResult,
  closesChildren,
  isCallOfTask,
  isOpenTool,
} from '@velto/core/message-rules';
import { appendMessage, findToolMessage, generateMessageId, mapMessages, updateMessageAt } from './helpers.ts';
import type { AgentEventOf, SessionState } from './types.ts';

/**
 * An id can come back for a new call. If the known call is closed at time 5, a start at 7 opens
 * another message, while one at 5, or without a time, updates the old one.
 */
export function handleToolStart(state: SessionState, event: AgentEventOf<'tool_start'>): SessionState {
  const { toolName, toolInput, toolIntent, toolDisplayName, toolDisplayMeta, turnId, parentToolUseId } = event;
  // Holds no status, so a late start can't reopen a finished call.
  const details = { toolName, toolInput, toolIntent, toolDisplayName, toolDisplayMeta, turnId, parentToolUseId };
  const index = findToolMessage(state.session.messages, event.toolUseId);
  const known = state.session.messages[index];
  // A conversation that was loaded meanwhile may know more of this call than its start tells.
  if (known && (isOpenTool(known) || (event.timestamp ?? 0) <= known.timestamp)) {
    return { ...state, session: updateMessageAt(state.session, index, details) };
  }
  const session = appendMessage(state.session, {
    ...details,
    id: generateMessageId(),
    role: 'tool',
    content: '',
    timestamp: event.timestamp || Date.now(),
    toolUseId: event.toolUseId,
    toolStatus: 'executing',
  });
  return { ...state, session };
}

export function handleToolResult(state: SessionState, event: AgentEventOf<'tool_result'>): SessionState {
  const index = findToolMessage(state.session.messages, event.toolUseId);
  const tool = state.session.messages[index];
  if (tool) {
    const session = updateMessageAt(state.session, index, afterToolResult(tool, event));
    // Tests the message as it was before the result.
    if (!closesChildren(tool)) return { ...state, session };
    // Maps over the updated list; the old one would lose the result just written.
    const messages = mapMessages(session.messages, (message) => afterParentResult(message, event.toolUseId));
    return { ...state, session: { ...session, messages } };
  }
  // No start has been seen, so the rules get an empty message to work from.
  const session = appendMessage(state.session, {
    id: generateMessageId(),
    role: 'tool',
    content: '',
    timestamp: event.timestamp || Date.now(),
    toolUseId: event.toolUseId,
    toolName: event.toolName,
    ...afterToolResult({}, event),
    turnId: event.turnId,
    parentToolUseId: event.parentToolUseId,
  });
  return { ...state, session };
}

/**
 * An unknown id returns the same state object, so subscribers aren't notified.
 */
function updateTool(state: SessionState, toolUseId: string, changes: Partial<Message>): SessionState {
  const index = findToolMessage(state.session.messages, toolUseId);
  return index < 0 ? state : { ...state, session: updateMessageAt(state.session, index, changes) };
}

export const handleTaskBackgrounded = (state: SessionState, event: AgentEventOf<'task_backgrounded'>): SessionState =>
  updateTool(state, event.toolUseId, afterBackgrounding({ taskId: event.taskId }));

export const handleShellBackgrounded = (state: SessionState, event: AgentEventOf<'shell_backgrounded'>): SessionState =>
  updateTool(state, event.toolUseId, afterBackgrounding({ shellId: event.shellId }));

export const handleTaskProgress = (state: SessionState, event: AgentEventOf<'task_progress'>): SessionState =>
  updateTool(state, event.toolUseId, { elapsedSeconds: event.elapsedSeconds });

export function handleTaskCompleted(state: SessionState, event: AgentEventOf<'task_completed'>): SessionState {
  // Relies on the `taskId` stored by `handleTaskBackgrounded`; without that event the end of a
  // task changes nothing.
  const index = state.session.messages.findIndex((message) => isCallOfTask(message, event.taskId));
  if (index < 0) return state;
  return { ...state, session: updateMessageAt(state.session, index, afterTaskEnd(event.status, event.summary)) };
}
