import type { AnnotationV1 } from '@velto/core/index';
import type { PermissionMode } from '../../permissions/mode-types.ts';
import type { ThinkingLevel } from '../../config/models/thinking.ts';
import type { SwitchCommand } from '../../sessions/types.ts';
import type { KanbanColumn, RefreshTitleResult } from './session.ts';
import type { ShareOptions, ShareResult } from './transfer.ts';

/** The fields of each command beside `type`. */
export interface SessionCommandFields extends Record<SwitchCommand, {}> {
  rename: { name: string };
  setSessionStatus: { state: string };
  markRead: {};
  markUnread: {};
  setActiveViewing: { workspaceId: string };
  setPermissionMode: { mode: PermissionMode };
  setThinkingLevel: { level: ThinkingLevel };
  updateWorkingDirectory: { dir: string };
  setSources: { sourceSlugs: string[] };
  setLabels: { labels: string[] };
  setProjectId: { projectId: string | null };
  setFolderId: { folderId: string | null };
  setKanbanColumn: { column: KanbanColumn | null };
  showInFinder: {};
  copyPath: {};
  /** Whether a share would have a place to go. */
  checkSharing: {};
  shareToViewer: { options?: ShareOptions };
  /** The command's own session id is not used. */
  shareChainToViewer: { sessionIds: string[]; options?: ShareOptions };
  updateShare: { options?: ShareOptions };
  revokeShare: {};
  /** With what the user wrote, where the messages hold more than that. */
  refreshTitle: { words?: string[] };
  setConnection: { connectionSlug: string };
  setPendingPlanExecution: { planPath: string; draftInputSnapshot: string };
  markCompactionComplete: {};
  markPendingPlanExecutionDispatched: {};
  clearPendingPlanExecution: {};
  addAnnotation: { messageId: string; annotation: AnnotationV1 };
  removeAnnotation: { messageId: string; annotationId: string };
  updateAnnotation: { messageId: string; annotationId: string; patch: Partial<AnnotationV1> };
}

export type SessionCommandType = keyof SessionCommandFields;

/** What `sessions.COMMAND` takes. */
export type SessionCommand = {
  [Type in SessionCommandType]: { type: Type } & SessionCommandFields[Type];
}[SessionCommandType];

/** The commands that answer something. */
interface SessionCommandAnswers {
  copyPath: { success: boolean; path?: string };
  checkSharing: ShareResult;
  shareToViewer: ShareResult;
  shareChainToViewer: ShareResult;
  updateShare: ShareResult;
  revokeShare: ShareResult;
  refreshTitle: RefreshTitleResult;
  /** Whether this caller was the first. */
  markPendingPlanExecutionDispatched: boolean;
}

export type SessionCommandResult<Type extends SessionCommandType = SessionCommandType> =
  Type extends keyof SessionCommandAnswers ? SessionCommandAnswers[Type] : void;
