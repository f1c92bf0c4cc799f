/*
 * Holds the shapes that pass between the pending request, the cards and the code that sends the
 * answer, and the height limit for the input. State and response are both unions told apart by
 * `type`, so a switch on it narrows the rest.
 */
import type { CredentialResponse, PermissionRequest } from '@velto/shared/protocol/sessions';
import type { FileChange } from '@velto/ui';
import type { Said } from '@velto/core/said';
import type { PendingCredentialRequest } from '../../../event-processor/index.ts';

export interface AdminApprovalRequestData {
  appName?: string;
  reason?: string;
  command: string;
  folder?: string;
  impact?: string;
  requiresSystemPrompt?: boolean;
  /** Minutes offered for approving the same command again unasked; 10 when absent. */
  rememberForMinutes?: number;
  said?: Said;
}

/** What takes the composer's place while an agent waits for an answer. */
export type StructuredInputState =
  | { type: 'permission'; data: PermissionRequest; changes: FileChange[] | null }
  | { type: 'admin_approval'; data: AdminApprovalRequestData }
  | { type: 'credential'; data: PendingCredentialRequest };

export type StructuredInputType = StructuredInputState['type'];

export interface PermissionResponse {
  type: 'permission';
  allowed: boolean;
  alwaysAllow: boolean;
}
export interface AdminApprovalResponse {
  type: 'admin_approval';
  approved: boolean;
  rememberForMinutes?: number;
}
export type StructuredResponse = PermissionResponse | AdminApprovalResponse | CredentialResponse;

export const STRUCTURED_INPUT_MAX_HEIGHT = 480;
export const STRUCTURED_INPUT_MIN_HEIGHT = 160;
export const STRUCTURED_INPUT_VIEWPORT_RATIO = 0.7;

/**
 * Takes 70% of the viewport, rounded down and kept between 160 and 480: 601 gives 420, 1000 gives
 * 480 and 200 gives 160. A height that is zero, negative or not finite gives 480.
 */
export function getStructuredInputMaxHeight(viewportHeight: number): number {
  if (!Number.isFinite(viewportHeight) || viewportHeight <= 0) return STRUCTURED_INPUT_MAX_HEIGHT;
  const share = Math.floor(viewportHeight * STRUCTURED_INPUT_VIEWPORT_RATIO);
  return Math.min(STRUCTURED_INPUT_MAX_HEIGHT, Math.max(STRUCTURED_INPUT_MIN_HEIGHT, share));
}
