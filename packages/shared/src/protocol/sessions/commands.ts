import type { AnnotationV1 } from '@velto/core/index';
import type { PermissionMode } from '../../permissions/mode-types.ts';
import type { ThinkingLevel } from '../../config/models/thinking.ts';
import type { KanbanColumn, RefreshTitleResult } from './session.ts';
import type { ShareOptions, ShareResult } from './transfer.ts';

/** What `sessions.COMMAND` takes. */
export type SessionCommand =
  | { type: 'flag' | 'unflag' | 'archive' | 'unarchive' }
  | { type: 'rename'; name: string }
  | { type: 'setSessionStatus'; state: string }
  | { type: 'markRead' | 'markUnread' }
  | { type: 'setActiveViewing'; workspaceId: string }
  | { type: 'setPermissionMode'; mode: PermissionMode }
  | { type: 'setThinkingLevel'; level: ThinkingLevel }
  | { type: 'updateWorkingDirectory'; dir: string }
  | { type: 'setSources'; sourceSlugs: string[] }
  | { type: 'setLabels'; labels: string[] }
  | { type: 'setProjectId'; projectId: string | null }
  | { type: 'setFolderId'; folderId: string | null }
  | { type: 'setKanbanColumn'; column: KanbanColumn | null }
  | { type: 'showInFinder' }
  | { type: 'copyPath' }
  | { type: 'shareToViewer'; options?: ShareOptions }
  /** The command's own session id is not used. */
  | { type: 'shareChainToViewer'; sessionIds: string[]; options?: ShareOptions }
  | { type: 'updateShare'; options?: ShareOptions }
  | { type: 'revokeShare' }
  | { type: 'refreshTitle' }
  | { type: 'setConnection'; connectionSlug: string }
  | { type: 'setPendingPlanExecution'; planPath: string; draftInputSnapshot: string }
  | { type: 'markCompactionComplete' | 'markPendingPlanExecutionDispatched' | 'clearPendingPlanExecution' }
  | { type: 'addAnnotation'; messageId: string; annotation: AnnotationV1 }
  | { type: 'removeAnnotation'; messageId: string; annotationId: string }
  | { type: 'updateAnnotation'; messageId: string; annotationId: string; patch: Partial<AnnotationV1> };

/** The commands that answer something. */
interface SessionCommandAnswers {
  copyPath: { success: boolean; path?: string };
  shareToViewer: ShareResult;
  shareChainToViewer: ShareResult;
  updateShare: ShareResult;
  revokeShare: ShareResult;
  refreshTitle: RefreshTitleResult;
  /** Whether this caller was the first. */
  markPendingPlanExecutionDispatched: boolean;
}

export type SessionCommandResult<Type extends SessionCommand['type'] = SessionCommand['type']> =
  Type extends keyof SessionCommandAnswers ? SessionCommandAnswers[Type] : void;
