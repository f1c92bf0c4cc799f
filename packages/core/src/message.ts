import { isAnnotation, type AnnotationV1 } from './annotation.ts';
import { isAttachment, type StoredAttachment } from './attachment.ts';
import type { Setback } from './refusal.ts';
import type { Said } from './said.ts';

const MESSAGE_ROLES = [
  'user',
  'assistant',
  'tool',
  'error',
  'info',
  'warning',
  'plan',
  'auth-request',
  'question-request',
  'status',
] as const;

export type MessageRole = (typeof MESSAGE_ROLES)[number];

type ToolStatus = 'executing' | 'backgrounded' | 'completed' | 'error';
export type InfoLevel = 'info' | 'warning' | 'error' | 'success';
export type AuthRequestType = 'credential' | 'oauth' | 'oauth-google' | 'oauth-slack' | 'oauth-microsoft';
type AuthStatus = 'pending' | 'completed' | 'cancelled' | 'failed';
/**
 * What a user message is for. The engine writes an answer or an approval itself where the user only pressed a button.
 * "run" is what it asks or tells an agent for a task or flow, "automation" what one sends when it is time, and "agent"
 * what another agent wrote.
 */
export type MessagePurpose = 'message' | 'answer' | 'plan_approval' | 'run' | 'automation' | 'agent';
type QuestionStatus = 'pending' | 'answered' | 'cancelled';

/** How the chat names and draws a tool call. */
export interface ToolDisplayMeta {
  displayName: string;
  /** A data URL, so that the icon outlives the source or skill it came from. */
  iconDataUrl?: string;
  description?: string;
  category?: 'native' | 'source' | 'skill';
}

/** A mention, command or file shown as a badge inside a user message's text. */
export interface ContentBadge {
  type: 'skill' | 'source' | 'file' | 'folder' | 'command' | (string & {});
  label: string;
  rawText: string;
  iconDataUrl?: string;
  filePath?: string;
  /** Offsets of `rawText` in the message's content. */
  start: number;
  end: number;
}

/** A button of an error message. */
export interface ErrorAction {
  key: string;
  label: string;
  action?: 'retry' | 'settings' | 'open_url' | (string & {});
  /** The slash command that does the same. */
  command?: string;
  url?: string;
  sourceSlug?: string;
}

interface MessageFields {
  id: string;
  /** The shown text; for a tool call a label. */
  content: string;
  said?: Said;

  /** The agent turn that produced the message. */
  turnId?: string;
  /** The tool call whose sub-agent produced the message; absent at the top level. */
  parentToolUseId?: string;
  /** Assistant text written between tool calls, not the final answer of its turn. */
  isIntermediate?: boolean;

  toolName?: string;
  toolUseId?: string;
  toolInput?: Record<string, unknown>;
  toolResult?: string;
  toolStatus?: ToolStatus;
  /** Of a call that was refused before it ran. */
  toolSetback?: Setback;
  toolDuration?: number;
  toolIntent?: string;
  toolDisplayName?: string;
  toolDisplayMeta?: ToolDisplayMeta;
  taskId?: string;
  shellId?: string;
  elapsedSeconds?: number;
  isBackground?: boolean;
  isError?: boolean;

  attachments?: StoredAttachment[];
  badges?: ContentBadge[];
  annotations?: AnnotationV1[];
  /** Of a user message; absent in older files. */
  purpose?: MessagePurpose;
  /** A user message that waits because the agent was busy. */
  isQueued?: boolean;
  /** What such a message hands to the agent besides its text; it has to outlive a restart. */
  queuedWith?: { skillSlugs?: string[]; context?: string };

  infoLevel?: InfoLevel;
  /** What a notice is about, such as "compacting" and, at its end, "compaction_complete", or "memory_cleared". */
  statusType?: string;

  errorCode?: string;
  errorTitle?: string;
  errorDetails?: string[];
  errorOriginal?: string;
  errorCanRetry?: boolean;
  /** Only `errorOriginal` tells what went wrong. */
  errorIsUnexplained?: boolean;
  errorActions?: ErrorAction[];

  planPath?: string;

  authRequestId?: string;
  authRequestType?: AuthRequestType;
  authSourceSlug?: string;
  authSourceName?: string;
  authStatus?: AuthStatus;
  authCredentialMode?: string;
  authHeaderName?: string;
  authHeaderNames?: string[];
  authLabels?: Record<string, string>;
  authDescription?: string;
  authHint?: string;
  authSourceUrl?: string;
  authOtherReceivers?: string[];
  authPasswordRequired?: boolean;
  authError?: string;
  authEmail?: string;
  authWorkspace?: string;

  questionRequestId?: string;
  questionText?: string;
  questionOptions?: string[];
  questionAllowFreeText?: boolean;
  questionStatus?: QuestionStatus;
  questionAnswer?: string;
}

/** One entry of a session as the engine and the windows hold it. */
export interface Message extends MessageFields {
  role: MessageRole;
  /** Milliseconds since the epoch. */
  timestamp: number;
  /** Only in windows: text is still arriving. */
  isStreaming?: boolean;
  /** Only in windows: the engine has not confirmed the message yet. */
  isPending?: boolean;
  /** Only in windows: nor will it, since the message could not be sent. */
  isUnsent?: boolean;
}

/** One entry of a session as its file holds it. */
export interface StoredMessage extends MessageFields {
  type: MessageRole;
  /** Older files have messages without one. */
  timestamp?: number;
}

/** Copies every other field, known or not: a file written by a newer version must survive a load and a save. */
export function messageToStored(message: Message): StoredMessage {
  const { role, isStreaming: _streaming, isPending: _pending, ...fields } = message;
  // Runs for every message at every save, so the copy is not copied again.
  return Object.assign(fields, { type: role });
}

export function storedToMessage(stored: StoredMessage): Message {
  const { type, timestamp, ...fields } = stored;
  const message: Message = { ...fields, role: type, timestamp: timestamp ?? Date.now() };
  const { annotations, attachments } = fields;
  // Another program may have written them, or another server sent them.
  if (annotations) message.annotations = Array.isArray(annotations) ? annotations.filter(isAnnotation) : [];
  if (attachments) message.attachments = Array.isArray(attachments) ? attachments.filter(isAttachment) : [];
  return message;
}

/** Ids for messages that the server makes. */
export function generateMessageId(): string {
  return `msg-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
}
