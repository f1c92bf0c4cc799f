/*
 * Describes the state of a transport connection, and what a switch of workspace answers.
 * `TransportConnectionState` gathers the rest: the mode and status, the count of attempts, and the
 * last error and last close, which are kept apart because either can be there without the other.
 */
import type { RemoteServerConfig } from '../config/types.ts';

export type { RemoteServerConfig };

/** What "window:switchWorkspace" answers. */
export interface WorkspaceSwitchResult {
  workspaceId: string;
  /**
   * May be missing or null, so a check has to cover both.
   */
  remoteServer?: RemoteServerConfig | null;
}

export type TransportMode = 'local' | 'remote';

export type TransportConnectionStatus =
  | 'idle'
  | 'connecting'
  | 'connected'
  | 'reconnecting'
  | 'disconnected'
  | 'failed';

export type TransportConnectionErrorKind = 'auth' | 'protocol' | 'timeout' | 'network' | 'server' | 'unknown';

export interface TransportConnectionError {
  kind: TransportConnectionErrorKind;
  message: string;
  code?: string;
}

export interface TransportCloseInfo {
  code?: number;
  reason?: string;
  wasClean?: boolean;
}

export interface TransportConnectionState {
  mode: TransportMode;
  status: TransportConnectionStatus;
  url: string;
  /** 0 while connected. */
  attempt: number;
  /** Present only in the state that begins the wait for the next automatic attempt. */
  nextRetryInMs?: number;
  lastError?: TransportConnectionError;
  lastClose?: TransportCloseInfo;
  updatedAt: number;
}
