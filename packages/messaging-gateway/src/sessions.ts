import type { StoredAttachment } from '@velto/core/index';
import type { PermissionRequest, QuestionRequest, SendMessageOptions, Session } from '@velto/shared/protocol/sessions';
import type { FileAttachment } from '@velto/shared/utils/content/file-types';

export type SessionSummary = Pick<
  Session,
  'id' | 'name' | 'lastMessageAt' | 'isArchived' | 'hidden' | 'permissionMode'
>;

export interface SentAttachment extends FileAttachment {
  storedPath: string;
  markdownPath?: string;
}

export type StoreAttachment = (
  workspaceId: string,
  sessionId: string,
  attachment: FileAttachment,
) => Promise<StoredAttachment>;

export interface AutomationBindInput {
  workspaceId: string;
  sessionId: string;
  topicName: string;
}

type DeliveryOptions = Pick<SendMessageOptions, 'seenRequestId' | 'messageId'>;

/** What the gateway needs of the session engine. */
export interface MessagingSessions {
  getSessions(workspaceId: string): SessionSummary[];
  createSession(workspaceId: string, options?: { name?: string }): Promise<SessionSummary>;
  /** Settles when the turn has ended; `onAck` is called as soon as the message is stored. */
  sendMessage(
    sessionId: string,
    text: string,
    attachments?: SentAttachment[],
    storedAttachments?: StoredAttachment[],
    options?: DeliveryOptions,
    onAck?: () => void,
  ): Promise<void>;
  /** Also the run of a task whose chat it is. Answers whether anything was at work. */
  stopFromChat(sessionId: string): Promise<boolean>;

  getOpenPermissionRequests(sessionId: string): PermissionRequest[];
  respondToPermission(sessionId: string, requestId: string, allowed: boolean, alwaysAllow: boolean): boolean;
  /** Also one that was asked before a restart, or before the chat was bound. */
  getOpenQuestion(sessionId: string): QuestionRequest | undefined;
  answerQuestion(sessionId: string, answer: string): Promise<void>;

  acceptPlan(sessionId: string, planPath?: string): Promise<void>;
  setPendingPlanExecution(sessionId: string, planPath: string, draft: string): Promise<void>;
  /** True for the one caller, of the gateway and all windows, that may go on with the plan. */
  markPendingPlanExecutionDispatched(sessionId: string): Promise<boolean>;
  clearPendingPlanExecution(sessionId: string): Promise<void>;

  setAutomationBinder?(binder: (input: AutomationBindInput) => Promise<void>): void;
}

export interface Delivery {
  text: string;
  attachments?: SentAttachment[];
  storedAttachments?: StoredAttachment[];
  options?: DeliveryOptions;
}

/**
 * Settles when the message is stored, not when its turn ends: a platform hands over nothing while a handler runs, so
 * the press on "Allow" that the turn waits for would never arrive.
 */
export function deliver(
  sessions: MessagingSessions,
  sessionId: string,
  { text, attachments, storedAttachments, options }: Delivery,
  onLateFailure: (error: unknown) => void,
): Promise<void> {
  return new Promise((resolve, reject) => {
    let fail = reject;
    const onAck = () => {
      fail = onLateFailure;
      resolve();
    };
    sessions.sendMessage(sessionId, text, attachments, storedAttachments, options, onAck).then(resolve, (e) => fail(e));
  });
}
