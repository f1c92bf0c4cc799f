import type { StoredAttachment } from '@velto/core/index';
import type { FileAttachment, SessionDraft } from '@velto/shared/config/types';
import { RECONNECTED_CHANNEL, RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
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
  SessionFile,
  SessionScreenshot,
  SessionSearchResult,
  SlashCommandLists,
  SuccessResult,
  UnreadSession,
  UnreadSummary,
} from '@velto/shared/protocol/sessions';
import { invoke, listener, type ChannelMap } from './entry.ts';

export const sessions = {
  getSessions: invoke<() => Session[]>(C.sessions.GET),
  createSession: invoke<(workspaceId: string, options?: CreateSessionOptions) => Session>(C.sessions.CREATE),
  deleteSession: invoke<(sessionId: string) => void>(C.sessions.DELETE),
  getSessionMessages: invoke<(sessionId: string) => Session | null>(C.sessions.GET_MESSAGES),
  sendMessage: invoke<
    (
      sessionId: string,
      message: string,
      attachments?: FileAttachment[] | null,
      storedAttachments?: StoredAttachment[] | null,
      options?: SendMessageOptions,
    ) => SendMessageResult
  >(C.sessions.SEND_MESSAGE),
  cancelProcessing: invoke<(sessionId: string, silent?: boolean) => void>(C.sessions.CANCEL),
  /** What each command answers stands beside it in `SessionCommand`. */
  sessionCommand: invoke<(sessionId: string, command: SessionCommand) => unknown>(C.sessions.COMMAND),
  answerQuestion: invoke<(sessionId: string, answer: string, cancelled: boolean) => void>(C.sessions.ANSWER_QUESTION),
  respondToPermission: invoke<
    (
      sessionId: string,
      requestId: string,
      allowed: boolean,
      alwaysAllow: boolean,
      options?: PermissionResponseOptions,
    ) => boolean
  >(C.sessions.RESPOND_TO_PERMISSION),
  respondToCredential: invoke<(sessionId: string, requestId: string, response: CredentialResponse) => boolean>(
    C.sessions.RESPOND_TO_CREDENTIAL,
  ),
  getPendingPlanExecution: invoke<(sessionId: string) => PendingPlanExecution | null>(
    C.sessions.GET_PENDING_PLAN_EXECUTION,
  ),
  getSessionPermissionModeState: invoke<(sessionId: string) => PermissionModeState | null>(
    C.sessions.GET_PERMISSION_MODE_STATE,
  ),
  getSessionModel: invoke<(sessionId: string, workspaceId: string) => string | null>(C.sessions.GET_MODEL),
  setSessionModel: invoke<(sessionId: string, workspaceId: string, model: string | null, connection?: string) => void>(
    C.sessions.SET_MODEL,
  ),
  getSessionSlashCommands: invoke<(sessionId: string) => SlashCommandLists>(C.sessions.GET_SLASH_COMMANDS),
  getWorkspaceSlashCommands: invoke<(workspaceId: string) => SlashCommandLists>(
    C.sessions.GET_WORKSPACE_SLASH_COMMANDS,
  ),
  killShell: invoke<(sessionId: string, shellId: string) => SuccessResult>(C.sessions.KILL_SHELL),
  stopBackgroundTask: invoke<(sessionId: string, taskId: string) => SuccessResult>(C.sessions.STOP_TASK),
  getTaskOutput: invoke<(taskId: string) => string | null>(C.tasks.GET_OUTPUT),

  getUnreadSummary: invoke<() => UnreadSummary>(C.sessions.GET_UNREAD_SUMMARY),
  listUnreadSessions: invoke<() => UnreadSession[]>(C.sessions.LIST_UNREAD),
  markAllSessionsRead: invoke<(workspaceId: string) => void>(C.sessions.MARK_ALL_READ),
  searchSessionContent: invoke<(workspaceId: string, query: string, searchId?: string) => SessionSearchResult[]>(
    C.sessions.SEARCH_CONTENT,
  ),

  getSessionFiles: invoke<(sessionId: string) => SessionFile[]>(C.sessions.GET_FILES),
  watchSessionFiles: invoke<(sessionId: string) => void>(C.sessions.WATCH_FILES),
  unwatchSessionFiles: invoke<() => void>(C.sessions.UNWATCH_FILES),
  getSessionScreenshots: invoke<(workspaceId: string, sessionId: string) => SessionScreenshot[]>(
    C.sessions.GET_SCREENSHOTS,
  ),
  getSessionNotes: invoke<(sessionId: string) => string>(C.sessions.GET_NOTES),
  setSessionNotes: invoke<(sessionId: string, content: string) => void>(C.sessions.SET_NOTES),

  storeAttachment: invoke<(sessionId: string, attachment: FileAttachment) => StoredAttachment>(C.file.STORE_ATTACHMENT),
  readUserAttachment: invoke<(path: string) => FileAttachment | null>(C.file.READ_USER_ATTACHMENT),
  getAllDrafts: invoke<() => Record<string, SessionDraft>>(C.drafts.GET_ALL),
  setDraft: invoke<(sessionId: string, draft: SessionDraft) => void>(C.drafts.SET),

  onSessionEvent: listener(C.sessions.EVENT),
  onSessionFilesChanged: listener(C.sessions.FILES_CHANGED),
  onSessionScreenshotTaken: listener(C.sessions.SCREENSHOT_TAKEN),
  onUnreadSummaryChanged: listener(C.sessions.UNREAD_SUMMARY_CHANGED),
  /** After every reconnect; `isStale` when events may be lost, so that the page has to load its state again. */
  onReconnected: listener(RECONNECTED_CHANNEL),
} satisfies ChannelMap;
