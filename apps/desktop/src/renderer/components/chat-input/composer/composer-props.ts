import type { ContentBadge } from '@velto/core/index';
import type { ThinkingLevel } from '@velto/shared/config/models/thinking';
import type { FileAttachment, SendMessageKey } from '@velto/shared/config/types';
import type { LabelConfig } from '@velto/shared/labels/types';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { LoadedSkill } from '@velto/shared/skills/types';
import type { LoadedSource } from '@velto/shared/sources/types';
import type { Ref } from 'react';
import type { SessionStatus } from '../../entities/statuses/session-status.tsx';
import type { RichTextInputHandle } from '../editor/text-field.ts';

export interface MentionProps {
  workspaceId?: string;
  skills?: LoadedSkill[];
  sources?: LoadedSource[];
  colleagues?: { id: string; name: string }[];
  mentionSkillsOnly?: boolean;
  /** Files are searched here, since the agent resolves their paths here. */
  workingDirectory?: string;
}

export interface LabelProps {
  labels?: LabelConfig[];
  sessionLabels?: string[];
  onLabelAdd?: (labelId: string) => void;
  /** Asks for a label that the workspace doesn't have yet. */
  onAddLabel?: (prefill: string) => void;
  sessionStatuses?: SessionStatus[];
  currentSessionStatus?: string;
  onSessionStatusChange?: (statusId: string) => void;
}

export interface ContextStatus {
  isCompacting?: boolean;
  inputTokens?: number;
  contextWindow?: number;
}

export interface ModelProps {
  /** The connection's default when absent. */
  currentModel?: string;
  currentConnection?: string;
  /** Without it no model can be picked. */
  onModelChange?: (model: string, connectionSlug?: string) => void;
  /** Called, and awaited, before a model of another connection is reported. */
  onConnectionChange?: (connectionSlug: string) => void | Promise<unknown>;
  connectionUnavailable?: boolean;
  /** For a conversation that lives outside its session, and so can move at any time. */
  connectionAlwaysSwitchable?: boolean;
  isEmptySession?: boolean;
  thinkingLevel?: ThinkingLevel;
  onThinkingLevelChange?: (level: ThinkingLevel) => void;
  contextStatus?: ContextStatus;
}

export interface FollowUpInputItem {
  id: string;
  messageId: string;
  annotationId: string;
  index?: number;
  noteLabel: string;
  selectedText: string;
  color?: string;
}

export interface FollowUpProps {
  followUpItems?: FollowUpInputItem[];
  onFollowUpClick?: (item: FollowUpInputItem, anchor?: { x: number; y: number }) => void;
  onFollowUpIndexClick?: (item: FollowUpInputItem) => void;
}

export interface AttachmentProps {
  attachmentsValue?: FileAttachment[];
  /** In place of `attachmentsValue`, for a stored draft whose files have to be read first. */
  loadAttachments?: () => Promise<FileAttachment[]>;
  onAttachmentsChange?: (attachments: FileAttachment[]) => void;
  hideAttachments?: boolean;
  disabled?: boolean;
  sessionId?: string;
}

/** A control whose callback is absent is not shown. */
export interface FreeFormInputProps extends MentionProps, LabelProps, ModelProps, FollowUpProps, AttachmentProps {
  onSubmit: (message: string, attachments?: FileAttachment[], skillSlugs?: string[], badges?: ContentBadge[]) => void;
  onStop?: () => void;
  isProcessing?: boolean;
  /** Escape was pressed once, and a second one stops the agent. Absent where Escape does something else. */
  isEscapeArmed?: boolean;
  disableSend?: boolean;
  hideSend?: boolean;
  /** Several take turns. */
  placeholder?: string | string[];
  /** Taken over whenever it is not the composer's own last report. */
  inputValue?: string;
  /** In place of `inputValue`, for an owner that must not be drawn anew with each key. */
  initialValue?: string;
  onInputChange?: (value: string) => void;
  inputRef?: Ref<RichTextInputHandle>;
  isFocusedPanel?: boolean;
  /** The chat that fills the canvas. */
  isZoomedChat?: boolean;
  autoFocus?: boolean;
  onFocusChange?: (focused: boolean) => void;
  sendMessageKey?: SendMessageKey;

  permissionMode?: PermissionMode;
  /** Those that the picker offers; all when absent. With it no slash command changes the mode. */
  permissionModes?: readonly PermissionMode[];
  onPermissionModeChange?: (mode: PermissionMode) => void;
  enabledSourceSlugs?: string[];
  onSourcesChange?: (slugs: string[]) => void | Promise<void>;
  hideSourceSelector?: boolean;
  onWorkingDirectoryChange?: (path: string) => void;
  sessionFolderPath?: string;
  onSelectFromCatalog?: () => void;
  onManualEdit?: () => void;

  /** For an owner that draws the frame. */
  unstyled?: boolean;
  compactMode?: boolean;
  compactInputMinHeight?: number;
  enableCompactModelPicker?: boolean;
  isCollapsedInCompact?: boolean;
  onRequestExpand?: () => void;
}
