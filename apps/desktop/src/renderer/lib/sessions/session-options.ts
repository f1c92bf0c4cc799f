import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { DEFAULT_THINKING_LEVEL, type ThinkingLevel } from '@velto/shared/config/models/thinking';

export interface SessionOptions {
  permissionMode: PermissionMode;
  /** The server raises it with every change of the mode; an update with a lower one came late. */
  permissionModeVersion?: number;
  thinkingLevel: ThinkingLevel;
}
export type SessionOptionUpdates = Partial<SessionOptions>;

export const defaultSessionOptions: SessionOptions = { permissionMode: 'ask', thinkingLevel: DEFAULT_THINKING_LEVEL };

export const mergeSessionOptions = (
  current: SessionOptions | undefined,
  updates: SessionOptionUpdates,
): SessionOptions => ({ ...defaultSessionOptions, ...current, ...updates });
