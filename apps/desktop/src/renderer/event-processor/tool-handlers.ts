import type { Message } from '@velto/core/index';
import { isParentTaskTool } from '@velto/shared/utils/tool-names';
import { appendMessage, findToolMessage, generateMessageId, mapMessages, updateMessageAt } from './helpers.ts';
import type { AgentEventOf, SessionState } from './types.ts';

const isSettled = (message: Message) => message.toolStatus === 'completed' || message.toolStatus === 'error';

export function handleToolStart(state: SessionState, event: AgentEventOf<'tool_start'>): SessionState {
  const { toolInput, toolIntent, toolDisplayName, toolDisplayMeta, turnId, parentToolUseId } = event;
  const details = { toolInput, toolIntent, toolDisplayName, toolDisplayMeta, turnId, parentToolUseId };
  const index = findToolMessage(state.session.messages, event.toolUseId);
  if (index >= 0) return { ...state, session: updateMessageAt(state.session, index, details) };
  const session = appendMessage(state.session, {
    ...details,
    id: generateMessageId(),
    role: 'tool',
    content: '',
    timestamp: event.timestamp || Date.now(),
    toolUseId: event.toolUseId,
    toolName: event.toolName,
    toolStatus: 'executing',
  });
  return { ...state, session };
}

/** A result too large to show was written to a file; its text reads like an error but is none. */
function readOutcome({ isError, result }: AgentEventOf<'tool_result'>): { isError: boolean; errorCode?: string } {
  const looksFailed = isError === true || /^\s*(\[ERROR\]|Error:|error:)/.test(result);
  const wasSaved = looksFailed && /Output has been saved to|Full output saved to/.test(result);
  return wasSaved
    ? { isError: false, errorCode: 'response_too_large' }
    : { isError: looksFailed, errorCode: undefined };
}

/** Results of a sub-agent's calls may never arrive; its parent's end closes them. */
function completeChildren(session: SessionState['session'], toolUseId: string): SessionState['session'] {
  const messages = mapMessages(session.messages, (message) =>
    message.parentToolUseId === toolUseId && !isSettled(message)
      ? { toolStatus: 'completed', toolResult: message.toolResult || '' }
      : null,
  );
  return { ...session, messages };
}

export function handleToolResult(state: SessionState, event: AgentEventOf<'tool_result'>): SessionState {
  const outcome = readOutcome(event);
  const status = outcome.isError ? 'error' : 'completed';
  const index = findToolMessage(state.session.messages, event.toolUseId);
  const message = state.session.messages[index];
  if (message) {
    const goesOn = message.toolStatus === 'backgrounded' || message.isBackground;
    const session = updateMessageAt(state.session, index, {
      toolResult: event.result,
      toolStatus: goesOn ? 'backgrounded' : status,
      ...outcome,
    });
    const { toolName = '' } = message;
    const hasChildren = isParentTaskTool(toolName) || toolName === 'TaskOutput';
    return { ...state, session: hasChildren ? completeChildren(session, event.toolUseId) : session };
  }
  const session = appendMessage(state.session, {
    id: generateMessageId(),
    role: 'tool',
    content: '',
    timestamp: event.timestamp || Date.now(),
    toolUseId: event.toolUseId,
    toolName: event.toolName,
    toolResult: event.result,
    toolStatus: status,
    ...outcome,
    turnId: event.turnId,
    parentToolUseId: event.parentToolUseId,
  });
  return { ...state, session };
}

function updateTool(state: SessionState, toolUseId: string, changes: Partial<Message>): SessionState {
  const index = findToolMessage(state.session.messages, toolUseId);
  return index < 0 ? state : { ...state, session: updateMessageAt(state.session, index, changes) };
}

export const handleTaskBackgrounded = (state: SessionState, event: AgentEventOf<'task_backgrounded'>): SessionState =>
  updateTool(state, event.toolUseId, { toolStatus: 'backgrounded', taskId: event.taskId, isBackground: true });

export const handleShellBackgrounded = (state: SessionState, event: AgentEventOf<'shell_backgrounded'>): SessionState =>
  updateTool(state, event.toolUseId, { toolStatus: 'backgrounded', shellId: event.shellId, isBackground: true });

export const handleTaskProgress = (state: SessionState, event: AgentEventOf<'task_progress'>): SessionState =>
  updateTool(state, event.toolUseId, { elapsedSeconds: event.elapsedSeconds });

export function handleTaskCompleted(state: SessionState, event: AgentEventOf<'task_completed'>): SessionState {
  const index = state.session.messages.findIndex((message) => message.taskId === event.taskId);
  if (index < 0) return state;
  const session = updateMessageAt(state.session, index, {
    toolStatus: event.status === 'failed' ? 'error' : 'completed',
    toolResult: event.summary || `Background task ${event.status}`,
  });
  return { ...state, session };
}
