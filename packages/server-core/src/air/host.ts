/*
 * Names the calls the canvas code makes on the session engine beyond those of SessionHost, and the
 * pair of workspace and canvas that is passed along with a block id. The two key functions turn
 * that pair into the strings under which the runs in flight are kept in a map.
 */
import type { SessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import type { Workspace } from '@velto/shared/config/types';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { SendMessageOptions, Session, SessionHost, SystemPromptPreset } from '@velto/shared/protocol/sessions';

/** What the canvas and the colleagues need of the session engine. */
export interface AirHost extends SessionHost {
  sendMessage(
    sessionId: string,
    message: string,
    attachments?: null,
    storedAttachments?: null,
    options?: SendMessageOptions,
    onAck?: () => void,
  ): Promise<void>;
  cancelProcessing(sessionId: string, silent?: boolean, options?: { userStop?: boolean }): Promise<void>;
  getSessions(workspaceId?: string): Session[];
  warmSession(sessionId: string): Promise<void>;
  setSessionPermissionMode(sessionId: string, mode: PermissionMode): Promise<void>;
  setSessionPromptPreset(sessionId: string, preset: SystemPromptPreset): void;
  setSessionSources(sessionId: string, slugs: string[]): Promise<void>;
  updateSessionModel(sessionId: string, workspaceId: string, model: string, connection?: string): Promise<void>;
  setSessionToolCallbacks(sessionId: string, callbacks: SessionScopedToolCallbacks): void;
  notifyConfigFileChange(rootPath: string, relativePath: string): void;
  sessionHasLiveBackgroundTasks(sessionId: string): boolean;
  /**
   * The listener hears of other sessions too, so it has to compare the id; the returned function
   * takes it off again.
   */
  onBackgroundTasksDrained(listener: (sessionId: string) => void): () => void;
}

/** One canvas of one workspace. */
export interface Place {
  workspace: Workspace;
  canvasId: string;
}

/**
 * The closing separator matters for prefix searches: w1::c1:: finds w1::c1::b1, but not
 * w1::c10::b1, which w1::c1 alone would find as well.
 */
export const canvasKey = ({ workspace, canvasId }: Place): string => `${workspace.id}::${canvasId}::`;
export const runKey = (place: Place, blockId: string): string => canvasKey(place) + blockId;
