import { generateMessageId, type Message, type MessageRole } from '@velto/core/index';
import type { BackgroundTaskEndStatus } from '@velto/shared/protocol/sessions';
import { monotonic } from '../clock.ts';
import type { StreamingReply } from '../types.ts';

/** Tool calls whose result closes everything that ran inside them. */
const CLOSES_CHILDREN = new Set(['Task', 'Agent', 'TaskOutput']);

export function createMessage(role: MessageRole, content: string, fields: Partial<Message> = {}): Message {
  return { id: generateMessageId(), role, content, timestamp: monotonic(), ...fields };
}

export const findTool = (messages: Message[], toolUseId: string): Message | undefined =>
  messages.findLast((message) => message.role === 'tool' && message.toolUseId === toolUseId);

/** The answer that ended a turn, or the plan that paused it. */
export const lastFinalReply = (messages: Message[]): Message | undefined =>
  messages.findLast(({ role, isIntermediate }) => (role === 'assistant' || role === 'plan') && !isIntermediate);

const isOpen = ({ role, toolStatus }: Message) =>
  role === 'tool' && toolStatus !== 'completed' && toolStatus !== 'error';

/**
 * Puts a reply where it began: the agent reports a text after the tool calls that follow it, and windows show it
 * before them.
 */
export function withReply(messages: Message[], reply: Message, streaming: StreamingReply | undefined): Message[] {
  if (!streaming) return [...messages, reply];
  const previous = messages.findLastIndex(({ id }) => id === streaming.previousId);
  return messages.toSpliced(previous + 1, 0, reply);
}

/** Tools often report a failure only in their text. */
export const looksLikeError = (result: string): boolean => /^\s*(\[ERROR\]|Error:|error:)/.test(result);

/** A large output that was saved to a file is no failure, though the agent reports it as one. */
const wasSavedToFile = (result: string) =>
  result.includes('Output has been saved to') || result.includes('Full output saved to');

export function completeTool(messages: Message[], tool: Message, result: string, isError: boolean): void {
  const saved = isError && wasSavedToFile(result);
  tool.toolResult = result;
  tool.isError = isError && !saved;
  if (saved) tool.errorCode = 'response_too_large';
  // The call only started work that goes on: its end comes with "task_completed".
  if (tool.toolStatus === 'backgrounded' || tool.isBackground) tool.toolStatus = 'backgrounded';
  else tool.toolStatus = tool.isError ? 'error' : 'completed';
  if (!CLOSES_CHILDREN.has(tool.toolName ?? '')) return;
  for (const child of messages) {
    if (child.parentToolUseId === tool.toolUseId && isOpen(child)) closeTool(child);
  }
}

function closeTool(tool: Message): void {
  tool.toolStatus = 'completed';
  tool.toolResult ??= '';
}

/**
 * What is still open when a turn ends will never report back. Windows close their copies by the same rules;
 * without this a reloaded session would show tools that run forever.
 */
export function settleOpenTools(messages: Message[], outcome: 'complete' | 'interrupted' | 'error'): void {
  for (const tool of messages) {
    if (!isOpen(tool)) continue;
    if (outcome === 'complete') {
      if (!(tool.isBackground && tool.taskId)) closeTool(tool);
    } else if (tool.toolResult === undefined) {
      tool.toolStatus = 'error';
      tool.toolResult = outcome === 'interrupted' ? 'Interrupted' : 'Error occurred';
      tool.isError = true;
    }
  }
}

export function completeTask(messages: Message[], taskId: string, status: BackgroundTaskEndStatus, summary?: string) {
  const tool = messages.find((message) => message.taskId === taskId);
  if (!tool) return;
  tool.toolStatus = status === 'failed' ? 'error' : 'completed';
  tool.toolResult = summary || `Background task ${status}`;
}

/** Whatever was at work when these messages were stored ended with its process, and will never report back. */
export function settleAfterRestart(messages: Message[]): void {
  for (const tool of messages) {
    if (tool.toolStatus !== 'backgrounded') continue;
    tool.toolStatus = 'completed';
    tool.toolResult = 'Background task orphaned';
  }
  settleOpenTools(messages, 'interrupted');
}
