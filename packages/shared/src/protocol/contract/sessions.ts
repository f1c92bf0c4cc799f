import type { StoredAttachment } from '@velto/core/index';
import type { DraftAttachmentRef, DraftOrigin, FileAttachment, SessionDraft } from '../../config/types.ts';
import type {
  CreateSessionOptions,
  CredentialResponse,
  PendingPlanExecution,
  PermissionModeState,
  PermissionResponseOptions,
  SendMessageOptions,
  SendMessageResult,
  Session,
  SessionCommand,
  SessionCommandResult,
  SessionFile,
  SessionScreenshot,
  SessionSearchResult,
  SlashCommandLists,
  SuccessResult,
  UnreadSession,
  UnreadSummary,
} from '../sessions.ts';

export interface SessionsContract {
  'sessions:get': (openIds?: string[]) => Session[];
  'sessions:create': (workspaceId: string, options?: CreateSessionOptions) => Session;
  /** With `onlyUnused`, false for a chat on which something hangs, and which stays. Older servers answer nothing. */
  'sessions:delete': (sessionId: string, onlyUnused?: boolean) => boolean | undefined;
  /** With `last`, only the turns that hold so many of the newest messages. */
  'sessions:getMessages': (sessionId: string, last?: number) => Session | null;
  'sessions:sendMessage': (
    sessionId: string,
    message: string,
    attachments?: FileAttachment[] | null,
    storedAttachments?: StoredAttachment[] | null,
    options?: SendMessageOptions,
  ) => SendMessageResult;
  /** With `seenMessageId`, only while no later message is being answered. */
  'sessions:cancel': (sessionId: string, silent?: boolean, seenMessageId?: string) => void;
  'sessions:command': (sessionId: string, command: SessionCommand) => SessionCommandResult;
  /** Without `requestId` it answers the open question, whichever that is. */
  'sessions:answerQuestion': (sessionId: string, answer: string, cancelled: boolean, requestId?: string) => void;
  'sessions:respondToPermission': (
    sessionId: string,
    requestId: string,
    allowed: boolean,
    alwaysAllow: boolean,
    options?: PermissionResponseOptions,
  ) => boolean;
  'sessions:respondToCredential': (sessionId: string, requestId: string, response: CredentialResponse) => boolean;
  /** Whether the disk has them all now, also those that it has refused before. */
  'sessions:saveAll': () => boolean;
  'sessions:getPendingPlanExecution': (sessionId: string) => PendingPlanExecution | null;
  'sessions:getPermissionModeState': (sessionId: string) => PermissionModeState | null;
  'sessions:getModel': (sessionId: string, workspaceId: string) => string | null;
  'sessions:setModel': (sessionId: string, workspaceId: string, model: string | null, connection?: string) => void;
  'sessions:getSlashCommands': (sessionId: string) => SlashCommandLists;
  'sessions:getWorkspaceSlashCommands': (workspaceId: string) => SlashCommandLists;
  'sessions:killShell': (sessionId: string, shellId: string) => SuccessResult;
  'sessions:stopTask': (sessionId: string, taskId: string) => SuccessResult;
  'tasks:getOutput': (taskId: string) => string | null;

  'sessions:getUnreadSummary': () => UnreadSummary;
  'sessions:listUnread': () => UnreadSession[];
  'sessions:markAllRead': (workspaceId: string) => void;
  'sessions:searchContent': (workspaceId: string, query: string, searchId?: string) => SessionSearchResult[];

  'sessions:getFiles': (sessionId: string) => SessionFile[];
  'sessions:watchFiles': (sessionId: string) => void;
  'sessions:unwatchFiles': () => void;
  'sessions:getScreenshots': (workspaceId: string, sessionId: string) => SessionScreenshot[];
  'sessions:getNotes': (sessionId: string) => string;
  'sessions:setNotes': (sessionId: string, content: string) => void;

  /** What its user has to know before it is sent, or null. */
  'file:checkAttachment': (attachment: FileAttachment) => string | null;
  'file:storeAttachment': (sessionId: string, attachment: FileAttachment) => StoredAttachment;
  'file:readAttachment': (path: string) => FileAttachment | null;
  'file:readUserAttachment': (path: string) => FileAttachment | null;
  /** Without `contents`, pasted files are only named, and `drafts:get` brings the rest. Older servers send all. */
  'drafts:getAll': (options?: { contents: boolean }) => Record<string, SessionDraft>;
  'drafts:get': (sessionId: string) => SessionDraft | null;
  /** With the stored state that the window has changed, for two may write; answers a text that came of both. */
  'drafts:set': (
    sessionId: string,
    draft: SessionDraft,
    changedTexts?: readonly string[],
    origin?: DraftOrigin,
  ) => string | null;
  /** Pasted files that the draft names already: no text waits for them. */
  'drafts:setFiles': (sessionId: string, files: DraftAttachmentRef[]) => void;
}
