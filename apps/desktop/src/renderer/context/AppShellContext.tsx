import type { ContentBadge, StoredAttachment } from '@velto/core/index';
import type { LabelConfig } from '@velto/shared/labels/types';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import type { DraftAttachmentRef, FileAttachment, SendMessageKey, Workspace } from '@velto/shared/config/types';
import type {
  CreateSessionOptions,
  CredentialResponse,
  PermissionResponseOptions,
} from '@velto/shared/protocol/sessions';
import type { LoadedSkill } from '@velto/shared/skills/types';
import type { LoadedSource, SourceType } from '@velto/shared/sources/types';
import type { StatusConfig } from '@velto/shared/statuses/types';
import { atom, useAtomValue } from 'jotai';
import { createContext, useCallback, useContext, useMemo } from 'react';
import type { Session } from '../../shared/types.ts';
import {
  pendingCredentialsAtom,
  pendingPermissionsAtom,
  sessionOptionsAtom,
} from '../atoms/sessions/session-requests.ts';
import { sessionAtomFamily } from '../atoms/sessions/sessions.ts';
import { desktopApi } from '../lib/desktop-api.ts';
import {
  defaultSessionOptions,
  type SessionOptions,
  type SessionOptionUpdates,
} from '../lib/sessions/session-options.ts';

export interface NewChatActionParams {
  name?: string;
  input?: string;
}

/** What the user does to sessions. */
export interface SessionOperations {
  onCreateSession: (workspaceId: string, options?: CreateSessionOptions) => Promise<Session>;
  onSendMessage: (
    sessionId: string,
    text: string,
    attachments?: FileAttachment[],
    skillSlugs?: string[],
    badges?: ContentBadge[],
    /** Files that the session has already, as when a message is sent again. */
    storedAttachments?: StoredAttachment[],
    /** Of a message that seems not to have arrived, and must not be taken twice. */
    messageId?: string,
  ) => Promise<boolean>;
  onRenameSession: (sessionId: string, name: string) => void;
  onFlagSession: (sessionId: string) => void;
  onUnflagSession: (sessionId: string) => void;
  onArchiveSession: (sessionId: string) => void;
  onUnarchiveSession: (sessionId: string) => void;
  onMarkSessionRead: (sessionId: string) => void;
  onMarkSessionUnread: (sessionId: string) => void;
  onSetActiveViewingSession: (sessionId: string) => void;
  onSessionStatusChange: (sessionId: string, statusId: string) => void;
  onSessionLabelsChange: (sessionId: string, labels: string[]) => void;
  /** Settles when the server has answered, also when it has refused. */
  onSessionSourcesChange: (sessionId: string, sourceSlugs: string[]) => Promise<void>;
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
}

/**
 * What the window's root offers to every screen. A change of it redraws them all, so sessions, their requests and
 * their options are not in it: the hooks below read those from the store.
 */
export interface AppShellContextType extends SessionOperations {
  workspaces: Workspace[];
  activeWorkspaceId: string;
  activeWorkspaceSlug: string;
  /** The workspace's folder on the machine that serves it. */
  servedRootPath?: string;
  llmConnections: LlmConnectionWithStatus[];
  refreshLlmConnections: () => Promise<void>;
  /** The slug of the connection that new chats of this workspace use. */
  workspaceDefaultLlmConnection?: string;
  /** Chosen for them in place of the connection's own. */
  workspaceDefaultModel?: string;
  labels: LabelConfig[];
  skills: LoadedSkill[];
  enabledSources: LoadedSource[];
  sessionStatuses: StatusConfig[];
  enabledModes: PermissionMode[];
  sendMessageKey: SendMessageKey;
  isCompactMode: boolean;

  openAddSource: (type?: SourceType) => void;
  openAddSkill: () => void;
  openAddAutomation: () => void;
  onJumpToTaskSessions: (sessionId: string) => void;

  onOpenFile: (path: string, line?: number) => void;
  onOpenUrl: (url: string) => void;
  /** Shows what the workspace showed last, unless a session is named. */
  onSelectWorkspace: (workspaceId: string, how?: { inNewWindow?: boolean; sessionId?: string }) => Promise<void>;
  onRefreshWorkspaces: () => Promise<void>;
  onOpenSettings: () => void;
  onOpenKeyboardShortcuts: () => void;
  onOpenStoredUserPreferences: () => void;
  /** Asks, then resets the application. Absent in a thin client, where it would reset the server. */
  onReset?: () => void;
  openNewChat: (params?: NewChatActionParams) => void;

  /** Text or files. */
  hasDraft: (sessionId: string) => boolean;
  getDraft: (sessionId: string) => string;
  getDraftAttachmentRefs: (sessionId: string) => DraftAttachmentRef[];
  hydrateDraftAttachments: (sessionId: string) => Promise<FileAttachment[]>;
  onInputChange: (sessionId: string, text: string) => void;
  /** For a message whose way out of a draft's composer is a long one. When `send` fails, it is told and comes back. */
  sendFrom: (
    draftId: string,
    text: string,
    attachments: FileAttachment[] | undefined,
    send: () => Promise<unknown>,
  ) => Promise<void>;
  /** For what was not sent after all. */
  giveBackInput: (sessionId: string, text: string, attachments?: FileAttachment[]) => void;
  onAttachmentsChange: (sessionId: string, attachments: FileAttachment[]) => void;
}

const AppShellContext = createContext<AppShellContextType | null>(null);

export const AppShellProvider = AppShellContext;

export function useAppShellContext(): AppShellContextType {
  const context = useContext(AppShellContext);
  if (!context) throw new Error('useAppShellContext must be used within AppShellProvider');
  return context;
}

/** For components that are also drawn outside a window's shell. */
export const useOptionalAppShellContext = (): AppShellContextType | null => useContext(AppShellContext);

/** With the folder where its agents and files are: the list names one of this machine, also for a remote workspace. */
export function useActiveWorkspace(): Workspace | null {
  const { workspaces, activeWorkspaceId, servedRootPath } = useAppShellContext();
  return useMemo(() => {
    const workspace = workspaces.find(({ id }) => id === activeWorkspaceId) ?? null;
    return workspace?.remoteServer && servedRootPath ? { ...workspace, rootPath: servedRootPath } : workspace;
  }, [workspaces, activeWorkspaceId, servedRootPath]);
}

/** Whether another machine serves the workspace: its files mean nothing to the programs of this one. */
export const useIsWorkElsewhere = (): boolean =>
  Boolean(useActiveWorkspace()?.remoteServer) || desktopApi().isThinClient();

export const useSession = (sessionId: string): Session | null => useAtomValue(sessionAtomFamily(sessionId));

/** The oldest open question of a session. Those of other sessions redraw nothing. */
export const usePendingPermission = (sessionId: string) =>
  useAtomValue(useMemo(() => atom((get) => get(pendingPermissionsAtom).get(sessionId)?.[0]), [sessionId]));

export const usePendingCredential = (sessionId: string) =>
  useAtomValue(useMemo(() => atom((get) => get(pendingCredentialsAtom).get(sessionId)?.[0]), [sessionId]));

export function useSessionOptionsFor(sessionId: string) {
  const { onSessionOptionsChange } = useAppShellContext();
  const options: SessionOptions = useAtomValue(
    useMemo(() => atom((get) => get(sessionOptionsAtom).get(sessionId) ?? defaultSessionOptions), [sessionId]),
  );
  const setOptions = useCallback(
    (updates: SessionOptionUpdates) => onSessionOptionsChange(sessionId, updates),
    [sessionId, onSessionOptionsChange],
  );
  const setPermissionMode = useCallback(
    (permissionMode: PermissionMode) => setOptions({ permissionMode }),
    [setOptions],
  );
  return { options, setOptions, setPermissionMode };
}
