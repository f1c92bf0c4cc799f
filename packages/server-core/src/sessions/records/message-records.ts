import {
  generateMessageId,
  storedToMessage,
  type Message,
  type MessageRole,
  type StoredMessage,
} from '@velto/core/index';
import {
  afterParentResult,
  afterRestart,
  afterTaskEnd,
  afterToolResult,
  afterTurnEnd,
  asksTheUser,
  closesChildren,
  isCallOfTask,
  isUnexplained,
  type BackgroundTaskEndStatus,
  type ToolOutput,
  type TurnOutcome,
} from '@velto/core/message-rules';
import { isWordlessCommand, readClearing } from '@velto/core/wordless-command';
import { messageInJson } from '@velto/shared/config/llm/error-texts';
import type { RecoveryMessage } from '@velto/shared/agent/backend/types';
import { tellsOfClearing } from '@velto/shared/sessions/command-notices';
import { EngineText, type EngineWords, quote, say } from '@velto/shared/i18n/say';
import type { StreamingReply } from '../types.ts';

let last = 0;

/** Milliseconds since the epoch that never go backwards, so that messages keep their order when the clock is set. */
export function monotonic(): number {
  last = Math.max(last, Date.now());
  return last;
}

/**
 * A command is for the agent's program, which knows it only at the very start, and says nothing to a plan. A message
 * may also begin with a path.
 */
export const isCommand = (text: string): boolean => /^\s*\/[^\s/]+(\s|$)/.test(text);

/** Windows translate these. */
type NoticeRole = 'error' | 'info' | 'status' | 'warning';

export function createMessage<Role extends MessageRole>(
  role: Role,
  content: Role extends NoticeRole ? EngineWords : string,
  fields: Partial<Message> = {},
): Message {
  return { id: generateMessageId(), role, content, timestamp: monotonic(), ...fields };
}

export const createNotice = ({ words, said }: EngineText, fields?: Partial<Message>): Message =>
  createMessage('info', words, { said, ...fields });

export const interruptedNotice = (): Message => createNotice(say('engine.notice.interrupted'));

/** Stopped, cut off or failed, whatever the agent had said by then. */
export function endedEarly(turn: readonly Message[]): boolean {
  const last = turn.at(-1);
  return !last || last.role === 'error' || (last.role === 'info' && last.content === interruptedNotice().content);
}

const CUT_OFF = 'cut_off';

/** Reads like a stop, but was none of the user's. */
export const cutOffRecord = (): Message => ({ ...interruptedNotice(), statusType: CUT_OFF });

export const isCutOffRecord = ({ statusType }: Message): boolean => statusType === CUT_OFF;

/** With the agent's own words, which may promise a report of what goes on in the background. */
export const endsWithAnswer = (messages: Message[]): boolean =>
  messages.findLast(({ parentToolUseId, isQueued }) => !parentToolUseId && !isQueued)?.role === 'assistant';

export const backgroundWorkLost = (): Message => createNotice(say('engine.notice.backgroundWorkLost'));

export const findTool = (messages: Message[], toolUseId: string): Message | undefined =>
  messages.findLast((message) => message.role === 'tool' && message.toolUseId === toolUseId);

/** The answer that ended a turn, or the plan that paused it. */
export const isFinalReply = ({ role, isIntermediate }: Message): boolean =>
  (role === 'assistant' || role === 'plan') && !isIntermediate;

export const lastFinalReply = (messages: Message[]): Message | undefined => messages.findLast(isFinalReply);

/** Without commands such as "/model" and what they said: an answer, plan or question before them stands as it was. */
export function besidesCommands(messages: readonly Message[]): Message[] {
  let isOfCommand = false;
  return messages.filter(({ role, content, isQueued, statusType }) => {
    if (role === 'user' && !isQueued) isOfCommand = isWordlessCommand(content);
    // The agent has gone on by itself.
    else if (statusType === 'unprompted_turn') isOfCommand = false;
    return !isOfCommand;
  });
}

/** All that a command such as "/clear" says, which has done its work without an answer. */
export function noticeOfCommand(messages: Message[]): string | undefined {
  const last = messages.findLastIndex(({ role }) => role === 'user');
  if (!isCommand(messages[last]?.content ?? '')) return undefined;
  return messages.slice(last).findLast(({ role }) => role === 'info')?.content;
}

/** What the agent still knows after the last "/clear". */
export const sinceCleared = (messages: Message[]): Message[] =>
  messages.slice(messages.findLastIndex(tellsOfClearing) + 1);

/**
 * Whether the agent has answered to more than commands since its memory began. Otherwise it lacks what only a first
 * message is given; `goesWithout` tells which messages are not.
 */
export function isBriefed(messages: Message[], goesWithout = isWordlessCommand): boolean {
  const known = sinceCleared(messages);
  const first = known.findIndex(({ role, content }) => role === 'user' && !goesWithout(content));
  return first >= 0 && known.slice(first).some(({ role }) => role === 'assistant' || role === 'plan');
}

/** Whether the next message has to bring what only a first one is given. */
export function needsBriefing(messages: Message[], next: string): boolean {
  if (isWordlessCommand(next)) return false;
  // An agent at work will get to the last "/clear" only later, and right before this message.
  const last = messages.findLast(({ role }) => role === 'user')?.content ?? '';
  return [last, next].some(readClearing) || !isBriefed(messages);
}

/** Why the last turn gave no answer. */
export function lastFailure(messages: Message[]): EngineText | undefined {
  const last = messages.findLast(({ role }) => role === 'error' || role === 'assistant');
  if (last?.role !== 'error') return undefined;
  const { content, errorTitle, errorOriginal, said } = last;
  if (errorOriginal && isUnexplained(last)) return quote<string>(messageInJson(errorOriginal) ?? errorOriginal);
  return new EngineText(content.replace(`${errorTitle}: `, ''), said);
}

/**
 * Puts a reply where it began: the agent reports a text after the tool calls that follow it, and windows show it
 * before them.
 */
export function withReply(messages: Message[], reply: Message, streaming: StreamingReply | undefined): Message[] {
  if (!streaming) return [...messages, reply];
  const previous = messages.findLastIndex(({ id }) => id === streaming.previousId);
  return messages.toSpliced(previous + 1, 0, reply);
}

export function completeTool(messages: Message[], tool: Message, output: ToolOutput): void {
  Object.assign(tool, afterToolResult(tool, output));
  const { toolUseId } = tool;
  if (!toolUseId || !closesChildren(tool)) return;
  for (const message of messages) Object.assign(message, afterParentResult(message, toolUseId));
}

export function settleOpenTools(messages: Message[], outcome: TurnOutcome): void {
  for (const message of messages) Object.assign(message, afterTurnEnd(message, outcome));
}

export function completeTask(messages: Message[], taskId: string, status: BackgroundTaskEndStatus, summary?: string) {
  const tool = messages.find((message) => isCallOfTask(message, taskId));
  if (tool) Object.assign(tool, afterTaskEnd(status, summary));
}

/** A message that waited has its turn. */
export function endWaiting(message: Message): void {
  delete message.isQueued;
  delete message.queuedWith;
}

export function settleAfterRestart(messages: Message[]): void {
  for (const message of messages) Object.assign(message, afterRestart(message));
}

/** Another session's messages, at rest: what ran or waited there must not go on or be sent here. */
export function copiedMessages(stored: readonly StoredMessage[]): Message[] {
  const messages = stored.map(storedToMessage);
  for (const message of messages) endWaiting(message);
  settleAfterRestart(messages);
  return messages;
}

/**
 * For an agent that is told of a message and was never sent it. Only the beginning may reach it, so neither a long text
 * hides the files, nor many files what was asked about them.
 */
export function textWithFiles({ content, attachments = [] }: Message): string {
  const files = attachments.map(({ name, storedPath }) => `[Attached file: ${name}]\n[Stored at: ${storedPath}]`);
  const parts = [files.join('\n\n'), content].filter(Boolean);
  return parts.toSorted((a, b) => a.length - b.length).join('\n\n');
}

/**
 * What the user and the agent said, without what was written between tool calls. An agent that doesn't know the question
 * or plan would take the user's yes for something else.
 */
export const spokenMessages = (messages: readonly Message[]): RecoveryMessage[] =>
  messages.flatMap((message) => {
    const { role, content, isIntermediate } = message;
    const type = role === 'assistant' || asksTheUser(message) ? 'assistant' : role;
    return (type === 'user' || type === 'assistant') && !isIntermediate ? [{ type, content }] : [];
  });
