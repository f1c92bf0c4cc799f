import type { StoredAttachment } from '@velto/core/index';
import type { PermissionModeState, SessionEvent, SessionEventOf } from '@velto/shared/protocol/sessions';
import type { Session } from '../../shared/types.ts';

/** Every session event but the two that add and remove sessions; the window root takes those itself. */
export type AgentEvent = Exclude<SessionEvent, { type: 'session_created' | 'session_deleted' }>;
export type AgentEventOf<Type extends AgentEvent['type']> = SessionEventOf<Type>;

export type PendingPermissionRequest = SessionEventOf<'permission_request'>['request'];
export type PendingCredentialRequest = SessionEventOf<'credential_request'>['request'];

/** Text of the running stream, collected since it was last cleared. */
export interface StreamingState {
  content: string;
  turnId?: string;
}

export interface SessionState {
  session: Session;
  streaming: StreamingState | null;
}

export type PermissionModeChange = { sessionId: string } & Pick<PermissionModeState, 'permissionMode'> &
  Partial<PermissionModeState>;

/** What an event asks for beyond the session record; the caller carries it out. */
export type Effect =
  | { type: 'permission_request'; request: PendingPermissionRequest }
  | { type: 'credential_request'; request: PendingCredentialRequest }
  | ({ type: 'permission_mode_changed' } & PermissionModeChange)
  | { type: 'thinking_level_changed'; thinkingLevel: NonNullable<Session['thinkingLevel']> }
  | { type: 'restore_input'; text: string; attachments: StoredAttachment[] }
  | { type: 'toast_error'; message: string };

export interface ProcessResult {
  state: SessionState;
  effects: Effect[];
}
