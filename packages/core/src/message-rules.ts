/**
 * What events do to the tool calls of a conversation, for everything that keeps a copy of it. Each rule answers the
 * fields that change, or null for none: the server assigns them, a window copies the message. A holder that decided
 * for itself would show one thing live and another after a reload.
 */
import type { Message, MessagePurpose } from './message.ts';
import type { Setback } from './refusal.ts';
import { isParentTaskTool } from './tool-names.ts';
import { isWordlessCommand } from './wordless-command.ts';

export type MessageChanges = Partial<Message>;
export type TurnOutcome = 'complete' | 'interrupted' | 'error';
export type BackgroundTaskEndStatus = 'completed' | 'failed' | 'stopped' | 'orphaned';

export interface ToolOutput {
  result: string;
  isError?: boolean;
  setback?: Setback;
}

type ToolState = Pick<Message, 'toolStatus' | 'isBackground'>;

/** The last message of these tells how a conversation stands. */
export const STANDING_ROLES: ReadonlySet<string> = new Set(['user', 'assistant', 'plan', 'tool', 'error']);
export const ASKING_ROLES: ReadonlySet<string> = new Set(['user', 'question-request', 'auth-request']);
/**
 * The last such message tells whether an agent waits: what the user says next closes its request, unless it is a
 * command that says nothing to the agent.
 */
export const settlesRequest = (role: string, content: string): boolean =>
  ASKING_ROLES.has(role) && !(role === 'user' && isWordlessCommand(content));
export const isOpenRequest = (message?: Pick<Message, 'questionStatus' | 'authStatus'>): boolean =>
  message?.questionStatus === 'pending' || message?.authStatus === 'pending';

/** Says that a turn was stopped, or cut off by a quit or a crash. */
export const isStopNotice = ({ role, content, said }: Pick<Message, 'role' | 'content' | 'said'>): boolean =>
  role === 'info' && said?.[content]?.key === 'engine.notice.interrupted';

const SENT_BY_OTHERS: ReadonlySet<string | undefined> = new Set(['run', 'automation', 'agent']);

/** Else the user neither wrote the message nor pressed a button for it. */
export const isFromUser = ({ purpose }: Pick<Message, 'purpose'>): boolean => !SENT_BY_OTHERS.has(purpose);

/** The words of others stay theirs when the user has them sent again after a failure. */
export function purposeOfSent(text: string, earlier: readonly Message[]): MessagePurpose {
  const position = earlier.findLastIndex(({ role }) => role === 'user');
  const last = earlier[position];
  const isRetry = last?.content === text && earlier.slice(position).some(({ role }) => role === 'error');
  return (isRetry && !isFromUser(last) && last.purpose) || 'message';
}

const NAMELESS: ReadonlySet<string | undefined> = new Set(['run', 'answer', 'plan_approval']);

/**
 * A run's words are about what it wants of the agent, and the same in each of its chats. Answers and approvals are
 * worded for the agent.
 */
export const namesChat = ({ purpose }: Pick<Message, 'purpose'>): boolean => !NAMELESS.has(purpose);

/** What the user answers in words. */
export const asksTheUser = ({ role }: Pick<Message, 'role'>): boolean => role === 'plan' || role === 'question-request';

const UNEXPLAINED_BEFORE: ReadonlySet<string> = new Set(['Invalid Request', 'Unknown Error']);

/** Errors that only the words of the model's server explain, which are else a detail. Older files have but a title. */
export const isUnexplained = ({ errorIsUnexplained, errorTitle = '' }: Message): boolean =>
  errorIsUnexplained ?? UNEXPLAINED_BEFORE.has(errorTitle);

/** Some servers give a later call the id of one that is over; its start then begins a record of its own. */
export const isOpenTool = ({ role, toolStatus }: Message) =>
  role === 'tool' && toolStatus !== 'completed' && toolStatus !== 'error';

const closed = (tool: Message): MessageChanges => ({ toolStatus: 'completed', toolResult: tool.toolResult ?? '' });

/** Tools often report a failure only in their text. */
export const reportsFailure = ({ result, isError }: ToolOutput): boolean =>
  isError === true || /^\s*(\[ERROR\]|Error:|error:)/.test(result);

/** A large output that was saved to a file is no failure, though the agent reports it as one. */
const wasSavedToFile = (result: string) => /Output has been saved to|Full output saved to/.test(result);

export function afterToolResult(tool: ToolState, output: ToolOutput): MessageChanges {
  const reported = reportsFailure(output);
  const saved = reported && wasSavedToFile(output.result);
  const isError = reported && !saved;
  // The call only started work that goes on, and `afterTaskEnd` ends it.
  const goesOn = tool.toolStatus === 'backgrounded' || tool.isBackground;
  const status = isError ? 'error' : 'completed';
  return {
    toolResult: output.result,
    toolStatus: goesOn ? 'backgrounded' : status,
    isError,
    toolSetback: output.setback,
    errorCode: saved ? 'response_too_large' : undefined,
  };
}

/** Results of a sub-agent's calls may never arrive; the result of such a call closes all that ran inside it. */
export const closesChildren = ({ toolName = '' }: Message): boolean =>
  isParentTaskTool(toolName) || toolName === 'TaskOutput';

/** For every message, once a call that `closesChildren` has its result. */
export const afterParentResult = (message: Message, parentToolUseId: string): MessageChanges | null =>
  message.parentToolUseId === parentToolUseId && isOpenTool(message) ? closed(message) : null;

export const afterBackgrounding = (work: { taskId: string } | { shellId: string }): MessageChanges => ({
  ...work,
  toolStatus: 'backgrounded',
  isBackground: true,
});

/** A shell's call is only open until the turn's end. */
export const isCallOfTask = (message: Message, taskId: string): boolean =>
  message.taskId === taskId || (message.shellId === taskId && isOpenTool(message));

/** Of one that was stopped, agents sum up only what it was to do, which would read like its result. */
export const afterTaskEnd = (status: BackgroundTaskEndStatus, summary?: string): MessageChanges => ({
  toolStatus: status === 'failed' ? 'error' : 'completed',
  toolResult: (status !== 'stopped' && summary) || `Background task ${status}`,
});

/** The result of a call that a stop, a quit or a crash cut off. Stored, so it never changes. */
export const CALL_INTERRUPTED = 'Interrupted';

/** For every message: a call that is still open when its turn ends will never report back, unless it goes on. */
export function afterTurnEnd(message: Message, outcome: TurnOutcome): MessageChanges | null {
  if (!isOpenTool(message)) return null;
  if (outcome === 'complete') return message.isBackground && message.taskId ? null : closed(message);
  if (message.toolResult !== undefined) return null;
  const toolResult = outcome === 'interrupted' ? CALL_INTERRUPTED : 'Error occurred';
  return { toolStatus: 'error', toolResult, isError: true };
}

/** For every stored message: whatever was at work ended with its process. */
export const afterRestart = (message: Message): MessageChanges | null =>
  message.toolStatus === 'backgrounded' ? afterTaskEnd('orphaned') : afterTurnEnd(message, 'interrupted');

const MODEL_ANSWERS: ReadonlySet<string> = new Set(['text_delta', 'text_complete', 'tool_start']);

/** A retry is over when the model answers. */
export const endsRetry = (status: { statusType?: string } | undefined, event: { type: string }): boolean =>
  status?.statusType === 'retrying' && MODEL_ANSWERS.has(event.type);
