import { openSessionDraft } from '@velto/shared/config/drafts';
import type { Ground } from '../ground.ts';
import type { ManagedSession } from '../types.ts';
import { restoreMode } from './permission-mode.ts';

/** From here on the session is known to everybody. */
export function registerSession({ sessions, automations }: Ground, session: ManagedSession): void {
  sessions.set(session.id, session);
  openSessionDraft(session.id);
  restoreMode(session);
  automations.noteSession(session);
}
