import type { IMessagingGatewayRegistry } from '@velto/shared/protocol/messaging';
import type { OAuthFlowStore } from '@velto/shared/auth/oauth-flow-store';
import type { PlatformServices } from '../platform/types.ts';
import type { SessionManager } from '../engines/session-manager.ts';

/** What handlers use of the session engine; any object with these operations will do. */
export type SessionOperations = Pick<SessionManager, keyof SessionManager>;

/** The desktop's windows as handlers see them; `webContentsId` names one. */
export interface HandlerWindowManager {
  getWorkspaceForWindow(webContentsId: number): string | null | undefined;
  /** False for a window that it does not know. */
  updateWindowWorkspace(webContentsId: number, workspaceId: string): boolean;
  /** Finds a window that is no longer known by its page, and notes it under the workspace. */
  adoptWindow?(webContentsId: number, workspaceId: string): void;
  getAllWindowsForWorkspace(workspaceId: string): readonly unknown[];
  /** Whether any window but this one shows the chat. */
  isShown?(sessionId: string, exceptWebContentsId?: number): boolean;
  /** After a workspace was renamed: a title may name it. */
  refreshWindowTitles?(): void;
}

/** What every handler group is given. Optional members exist only where a desktop or a gateway does. */
export interface HandlerDeps {
  sessionManager: SessionOperations;
  platform: PlatformServices;
  oauthFlowStore: OAuthFlowStore;
  windowManager?: HandlerWindowManager;
  messagingRegistry?: IMessagingGatewayRegistry;
}

/** What the server says about itself. */
export interface ServerHandlerContext {
  getConnectedClientCount(): number;
  serverId: string;
  startedAt: number;
}
