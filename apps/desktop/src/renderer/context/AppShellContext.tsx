import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { LlmConnectionWithStatus } from '@velto/shared/config/llm-connections';
import type { DraftAttachmentRef, FileAttachment, SendMessageKey, Workspace } from '@velto/shared/config/types';
import type {
  CreateSessionOptions,
  CredentialResponse,
  PermissionResponseOptions,
} from '@velto/shared/protocol/sessions';
import type { StatusConfig } from '@velto/shared/statuses/types';
import { createContext, useContext } from 'react';
import type { Session } from '../../shared/types.ts';
import type { SessionOptionUpdates } from '../lib/sessions/session-options.ts';

export interface NewChatActionParams {
  name?: string;
  input?: string;
}

/** What the window's root offers to every screen. Sessions are not in it: screens read the store. */
export interface AppShellContextType {
  workspaces: Workspace[];
  activeWorkspaceId: string;
  activeWorkspaceSlug: string;
  llmConnections: LlmConnectionWithStatus[];
  refreshLlmConnections: () => Promise<void>;
  sessionStatuses: StatusConfig[];
  enabledModes: PermissionMode[];
  sendMessageKey: SendMessageKey;
  isCompactMode: boolean;

  onCreateSession: (workspaceId: string, options?: CreateSessionOptions) => Promise<Session>;
  onSendMessage: (
    sessionId: string,
    text: string,
    attachments?: FileAttachment[],
    skillSlugs?: string[],
  ) => Promise<void>;
  onRenameSession: (sessionId: string, name: string) => void;
  onFlagSession: (sessionId: string) => void;
  onUnflagSession: (sessionId: string) => void;
  onArchiveSession: (sessionId: string) => void;
  onUnarchiveSession: (sessionId: string) => void;
  onMarkSessionRead: (sessionId: string) => void;
  onMarkSessionUnread: (sessionId: string) => void;
  onSetActiveViewingSession: (sessionId: string) => void;
  onSessionStatusChange: (sessionId: string, statusId: string) => void;
  onDeleteSession: (sessionId: string, skipConfirmation?: boolean) => Promise<boolean>;
  onSessionOptionsChange: (sessionId: string, updates: SessionOptionUpdates) => void;
  onRespondToPermission: (
    sessionId: string,
    requestId: string,
    allowed: boolean,
    alwaysAllow: boolean,
    options?: PermissionResponseOptions,
  ) => Promise<void>;
  onRespondToCredential: (sessionId: string, requestId: string, response: CredentialResponse) => Promise<void>;
  onOpenFile: (path: string) => void;
  onOpenUrl: (url: string) => void;
  onSelectWorkspace: (workspaceId: string, openInNewWindow?: boolean) => Promise<void>;

  getDraft: (sessionId: string) => string;
  getDraftAttachmentRefs: (sessionId: string) => DraftAttachmentRef[];
  hydrateDraftAttachments: (sessionId: string) => Promise<FileAttachment[]>;
  onInputChange: (sessionId: string, text: string) => void;
  onAttachmentsChange: (sessionId: string, attachments: FileAttachment[]) => void;
}

const AppShellContext = createContext<AppShellContextType | null>(null);

export const AppShellProvider = AppShellContext;

export function useAppShellContext(): AppShellContextType {
  const context = useContext(AppShellContext);
  if (!context) throw new Error('useAppShellContext must be used within AppShellProvider');
  return context;
}
