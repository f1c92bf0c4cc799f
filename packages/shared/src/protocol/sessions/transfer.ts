import type { Said } from '@velto/core/said';
import type { PermissionMode } from '../../permissions/mode-types.ts';
import type { ShareMode } from '../../sessions/types.ts';

export interface ShareOptions {
  mode?: ShareMode;
  messageIds?: string[];
  pin?: string;
  /** How a shared canvas conversation is presented; passed on as given. */
  air?: Record<string, unknown>;
}

export interface ShareResult {
  success: boolean;
  url?: string;
  error?: string;
  said?: Said;
}

export interface RemoteSessionTransferPayload {
  sourceSessionId: string;
  name?: string;
  sessionStatus?: string;
  labels?: string[];
  permissionMode?: PermissionMode;
  summary: string;
}

export interface ImportRemoteSessionTransferResult {
  sessionId: string;
}

export interface ImportSessionResult {
  sessionId: string;
  warnings?: string[];
}
