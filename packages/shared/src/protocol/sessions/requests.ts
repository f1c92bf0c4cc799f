import type { Said } from '@velto/core/said';
import type { PermissionMode } from '../../permissions/mode-types.ts';

export interface PermissionResponseOptions {
  /** Approves the same administrator command again, unasked, for this long. */
  rememberForMinutes?: number;
}

export type PermissionModeChangedBy = 'user' | 'restore' | 'system' | 'unknown';

export interface PermissionModeState {
  permissionMode: PermissionMode;
  previousPermissionMode?: PermissionMode;
  /** As in "Explore -> Execute". */
  transitionDisplay?: string;
  /** Raised by one on every change, so that a late event is recognised. */
  modeVersion: number;
  /** ISO time. */
  changedAt: string;
  changedBy: PermissionModeChangedBy;
}

/** What the user typed into the credential card. */
export interface CredentialResponse {
  type: 'credential';
  cancelled: boolean;
  value?: string;
  username?: string;
  password?: string;
  headers?: Record<string, string>;
}

/** The outcome of a sign-in that an agent asked for. */
export interface SourceAuthResult {
  requestId: string;
  sourceSlug: string;
  success: boolean;
  cancelled?: boolean;
  error?: string;
  said?: Said;
  email?: string;
  workspace?: string;
}
