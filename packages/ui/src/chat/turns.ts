import type { Message, ToolDisplayMeta } from '@velto/core/index';
import type { Setback } from '@velto/core/refusal';
import { isHandoffTool } from '@velto/shared/sessions/handoff-tools';
import { isSameList } from '@velto/shared/utils/same';
import { isAnswerNotice } from './answer-notice.ts';
import { collectTodos, type TodoItem } from './todos.ts';

export type ActivityStatus = 'running' | 'backgrounded' | 'completed' | 'error';

/** One step of the agent on its way to an answer: a tool call, or a text written between calls. */
export interface ActivityItem {
  id: string;
  /** Of the message behind it; the `id` of a call is its tool use id. */
  messageId?: string;
  type: 'tool' | 'text';
  status: ActivityStatus;
  timestamp: number;
  toolUseId?: string;
  toolName?: string;
  toolInput?: Record<string, unknown>;
  error?: string;
  setback?: Setback;
  intent?: string;
  displayName?: string;
  toolDisplayMeta?: ToolDisplayMeta;
  elapsedSeconds?: number;
  /** The call whose sub-agent made this step. */
  parentId?: string;
  /** The text, or the output of the call. */
  content?: string;
  isBackground?: boolean;
  workflowId?: string;
  agentsCompleted?: number;
  agentTypesCompleted?: string[];
}

export interface TurnResponse {
  text: string;
  messageId: string;
  isStreaming: boolean;
  isPlan?: boolean;
  planPath?: string;
  annotations?: Message['annotations'];
}

export interface AssistantTurn {
  type: 'assistant';
  turnId: string;
  timestamp: number;
  activities: ActivityItem[];
  response?: TurnResponse;
  intent?: string;
  isStreaming: boolean;
  isComplete: boolean;
  todos?: TodoItem[];
  /** From the first step to the last; absent for a turn of one message. */
  durationMs?: number;
}

interface MessageTurn {
  type: 'user' | 'system' | 'auth-request' | 'question-request';
  message: Message;
}

export type Turn = AssistantTurn | MessageTurn;

const MESSAGE_TURNS: Partial<Record<Message['role'], MessageTurn['type']>> = {
  user: 'user',
  error: 'system',
  status: 'system',
  info: 'system',
  warning: 'system',
  'auth-request': 'auth-request',
  'question-request': 'question-request',
};

const TOOL_STATUS: Record<NonNullable<Message['toolStatus']>, ActivityStatus> = {
  executing: 'running',
  backgrounded: 'backgrounded',
  completed: 'completed',
  error: 'error',
};

export function toActivity(message: Message): ActivityItem {
  const base = {
    id: message.id,
    messageId: message.id,
    timestamp: message.timestamp,
    parentId: message.parentToolUseId,
  };
  if (message.role !== 'tool') return { ...base, type: 'text', status: 'completed', content: message.content };
  const failed = message.toolStatus === 'error';
  return {
    ...base,
    // A call keeps its row while its record changes ids on a reload.
    id: message.toolUseId ?? message.id,
    type: 'tool',
    status: TOOL_STATUS[message.toolStatus ?? 'executing'],
    toolUseId: message.toolUseId,
    toolName: message.toolName,
    // Some models send null to a tool that takes nothing.
    toolInput: message.toolInput ?? undefined,
    content: message.toolResult,
    error: failed ? message.toolResult : undefined,
    setback: message.toolSetback,
    intent: message.toolIntent,
    displayName: message.toolDisplayName,
    toolDisplayMeta: message.toolDisplayMeta,
    elapsedSeconds: message.elapsedSeconds,
    isBackground: message.isBackground,
  };
}

/**
 * The answer is the last text that no tool call follows. While text streams nobody knows yet whether a call will
 * follow; it stands as the answer until then, in the very place it keeps afterwards.
 */
function findResponse(messages: Message[]): Message | undefined {
  const last = messages.findLast((message) => message.parentToolUseId === undefined);
  if (!last || last.role === 'tool' || last.isIntermediate) return undefined;
  return last;
}

/**
 * A model writes its text before it calls tools, but the text is stored when the response ends, after its calls.
 * Messages of one response carry one turn id.
 */
function inSpokenOrder(messages: Message[]): Message[] {
  const ordered: Message[] = [];
  for (const message of messages) {
    const precedesCalls = message.isIntermediate && message.turnId !== undefined;
    const start = precedesCalls
      ? ordered.findIndex((other) => other.role === 'tool' && other.turnId === message.turnId)
      : -1;
    if (start < 0) ordered.push(message);
    else ordered.splice(start, 0, message);
  }
  return ordered;
}

function toAssistantTurn(stored: Message[], startedAt: number | undefined, isLive: boolean): AssistantTurn {
  const messages = inSpokenOrder(stored);
  const [first] = messages as [Message];
  const last = stored.at(-1) ?? first;
  const answer = findResponse(messages);
  const activities = messages.filter((message) => message !== answer).map(toActivity);
  const isStreaming = messages.some((message) => message.isStreaming);
  const durationMs = last.timestamp - (startedAt ?? first.timestamp);
  return {
    type: 'assistant',
    turnId: first.turnId ?? first.toolUseId ?? first.id,
    // Not the first message's own time: the server's replaces it when a text completes, and the turn would lose
    // its identity in mid-answer.
    timestamp: startedAt ?? 0,
    activities,
    ...(answer && {
      response: {
        text: answer.content,
        messageId: answer.id,
        isStreaming: answer.isStreaming === true,
        ...(answer.role === 'plan' && { isPlan: true, planPath: answer.planPath }),
        annotations: answer.annotations,
      },
    }),
    intent: activities.findLast((activity) => activity.intent)?.intent,
    isStreaming,
    isComplete: !isLive && !isStreaming,
    todos: collectTodos(activities),
    ...(durationMs > 0 && { durationMs }),
  };
}

const ASKS_USER: ReadonlySet<Message['role']> = new Set(['plan', 'question-request', 'auth-request']);

/** A call that hands over to the user ends as a broken one. The card it led to says all there is to say. */
function withoutAskingCall(messages: Message[]): Message[] {
  const index = messages.findLastIndex(({ role, toolName }) => role === 'tool' && isHandoffTool(toolName));
  return index < 0 ? messages : messages.toSpliced(index, 1);
}

interface CachedTurn {
  messages: Message[];
  startedAt: number | undefined;
  isLive: boolean;
  turn: AssistantTurn;
}

const cachedTurns = new WeakMap<Message, CachedTurn>();

/** A turn whose messages are the same stays the same record, so that streamed text redraws only its own turn. */
function getAssistantTurn(messages: Message[], startedAt: number | undefined, isLive: boolean): AssistantTurn {
  const [first] = messages as [Message];
  const cached = cachedTurns.get(first);
  const isSame = cached?.isLive === isLive && cached.startedAt === startedAt && isSameList(cached.messages, messages);
  if (isSame) return cached.turn;
  const turn = toAssistantTurn(messages, startedAt, isLive);
  cachedTurns.set(first, { messages, startedAt, isLive, turn });
  return turn;
}

const messageTurns = new WeakMap<Message, MessageTurn>();

function getMessageTurn(type: MessageTurn['type'], message: Message): MessageTurn {
  if (!messageTurns.has(message)) messageTurns.set(message, { type, message });
  return messageTurns.get(message)!;
}

/** Cuts a session's messages into the turns that a chat draws. */
export function groupMessagesByTurn(messages: Message[], options: { isSessionProcessing?: boolean } = {}): Turn[] {
  const turns: Turn[] = [];
  const waiting: Turn[] = [];
  let open: Message[] = [];
  let boundary: Message | undefined;
  const close = (isLive: boolean) => {
    if (open.length > 0) turns.push(getAssistantTurn(open, boundary?.timestamp, isLive));
    open = [];
  };
  for (const message of messages) {
    const type = MESSAGE_TURNS[message.role];
    if (ASKS_USER.has(message.role)) open = withoutAskingCall(open);
    if (!type) {
      open.push(message);
      continue;
    }
    // What waits for its turn stands below the running one: in its own place it would cut that turn in two.
    if (message.isQueued) {
      waiting.push(getMessageTurn(type, message));
      continue;
    }
    close(false);
    if (!isAnswerNotice(message, messages)) turns.push(getMessageTurn(type, message));
    boundary = message;
  }
  close(options.isSessionProcessing === true);
  return [...turns, ...waiting];
}

/** Names a turn in the stored record of what the user has opened, so it must not depend on what is drawn. */
export const getAssistantTurnUiKey = (turn: AssistantTurn, index: number): string => turn.turnId || `turn-${index}`;
