/*
 * Tabulates what a page asks about sessions, with their unread state, files, notes, attachments
 * and drafts, and the events that come back. Sending is a request, while events arrive through
 * `onSessionEvent`, which is a separate entry. `onReconnected` belongs with these listeners
 * because it tells a page whether the state it built from events still holds.
 */
import { RECONNECTED_CHANNEL, RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { invoke, listener, type ChannelMap } from './entry.ts';

/**
 * `RECONNECTED_CHANNEL` is imported on its own, not read from `RPC_CHANNELS`; `HeardChannel` and
 * the `Unnamed` check in `index.ts` both admit it by name for that reason. `satisfies` keeps each
 * channel's literal type. With an annotation of `ChannelMap` instead, the channels would widen to
 * the whole union, and the `Unreached` check could no longer notice a request that had lost its
 * method.
 */
export const sessions = {
  getSessions: invoke(C.sessions.GET),
  createSession: invoke(C.sessions.CREATE),
  deleteSession: invoke(C.sessions.DELETE),
  getSessionMessages: invoke(C.sessions.GET_MESSAGES),
  sendMessage: invoke(C.sessions.SEND_MESSAGE),
  cancelProcessing: invoke(C.sessions.CANCEL),
  sessionCommand: invoke(C.sessions.COMMAND),
  answerQuestion: invoke(C.sessions.ANSWER_QUESTION),
  respondToPermission: invoke(C.sessions.RESPOND_TO_PERMISSION),
  respondToCredential: invoke(C.sessions.RESPOND_TO_CREDENTIAL),
  saveAllSessions: invoke(C.sessions.SAVE_ALL),
  getPendingPlanExecution: invoke(C.sessions.GET_PENDING_PLAN_EXECUTION),
  getSessionPermissionModeState: invoke(C.sessions.GET_PERMISSION_MODE_STATE),
  getSessionModel: invoke(C.sessions.GET_MODEL),
  setSessionModel: invoke(C.sessions.SET_MODEL),
  getSessionSlashCommands: invoke(C.sessions.GET_SLASH_COMMANDS),
  getWorkspaceSlashCommands: invoke(C.sessions.GET_WORKSPACE_SLASH_COMMANDS),
  killShell: invoke(C.sessions.KILL_SHELL),
  stopBackgroundTask: invoke(C.sessions.STOP_TASK),
  getTaskOutput: invoke(C.tasks.GET_OUTPUT),

  getUnreadSummary: invoke(C.sessions.GET_UNREAD_SUMMARY),
  listUnreadSessions: invoke(C.sessions.LIST_UNREAD),
  markAllSessionsRead: invoke(C.sessions.MARK_ALL_READ),
  searchSessionContent: invoke(C.sessions.SEARCH_CONTENT),

  getSessionFiles: invoke(C.sessions.GET_FILES),
  watchSessionFiles: invoke(C.sessions.WATCH_FILES),
  unwatchSessionFiles: invoke(C.sessions.UNWATCH_FILES),
  getSessionScreenshots: invoke(C.sessions.GET_SCREENSHOTS),
  getSessionNotes: invoke(C.sessions.GET_NOTES),
  setSessionNotes: invoke(C.sessions.SET_NOTES),

  checkAttachment: invoke(C.file.CHECK_ATTACHMENT),
  storeAttachment: invoke(C.file.STORE_ATTACHMENT),
  readUserAttachment: invoke(C.file.READ_USER_ATTACHMENT),
  readStoredAttachment: invoke(C.file.READ_ATTACHMENT),
  getAllDrafts: invoke(C.drafts.GET_ALL),
  getDraft: invoke(C.drafts.GET),
  setDraft: invoke(C.drafts.SET),
  setDraftFiles: invoke(C.drafts.SET_FILES),
  onDraftChanged: listener(C.drafts.CHANGED),

  onSessionEvent: listener(C.sessions.EVENT),
  onSessionFilesChanged: listener(C.sessions.FILES_CHANGED),
  onSessionScreenshotTaken: listener(C.sessions.SCREENSHOT_TAKEN),
  onUnreadSummaryChanged: listener(C.sessions.UNREAD_SUMMARY_CHANGED),
  /** After every reconnect; `isStale` when events may be lost, so that the page has to load its state again. */
  onReconnected: listener(RECONNECTED_CHANNEL),
} satisfies ChannelMap;
