/*
 * Builds the in-memory record of a session from any of its stored forms, and makes it known to the
 * engine in a separate step. The record starts at rest, with no agent and its messages marked as
 * not loaded, so that `SessionHistory` reads them when they are needed.
 */
import { compact } from '@velto/shared/utils/compact';
import { normalizeThinkingLevel } from '@velto/shared/config/models/thinking';
import type { Workspace } from '@velto/shared/config/types';
import type { SessionFields } from '@velto/shared/sessions/types';
import { openSessionDraft } from '@velto/shared/config/drafts';
import type { ManagedSession, SummaryFields } from '../types.ts';
import type { Ground } from '../ground.ts';
import { restoreMode } from './permission-mode.ts';

/** Any stored form of a session: a header, an entry of a listing or a whole session. */
type Source = { id: string } & Partial<Omit<SessionFields, 'id'>> & SummaryFields;

export function createManagedSession(
  source: Source,
  workspace: Workspace,
  overrides: Partial<ManagedSession> = {},
): ManagedSession {
  const fields = compact(source);
  const thinkingLevel = normalizeThinkingLevel(fields.thinkingLevel);
  // The spread below would otherwise carry a level that could not be normalized into the session.
  if (thinkingLevel) fields.thinkingLevel = thinkingLevel;
  else delete fields.thinkingLevel;

  // Order matters: the resting state wins over stored fields, and `overrides` wins over both.
  const session: ManagedSession = {
    ...fields,
    id: source.id,
    workspace,
    agent: null,
    messages: [],
    messagesLoaded: false,
    isProcessing: false,
    lastMessageAt: source.lastMessageAt ?? source.lastUsedAt ?? Date.now(),
    isFlagged: source.isFlagged ?? false,
    processingGeneration: 0,
    messageQueue: [],
    background: { tasks: new Map(), outputs: new Map(), shellCommands: new Map() },
    isDeleted: false,
    ...overrides,
  };
  // A stored strategy is kept. A branch with neither a strategy nor any SDK session id gets
  // "seeded-fresh-session", and `branchSeedApplied` becomes false.
  if (session.branchFromMessageId) {
    session.branchContextStrategy ??= session.branchFromSdkSessionId ? 'sdk-fork' : 'seeded-fresh-session';
  }
  if (session.branchContextStrategy === 'seeded-fresh-session') {
    session.branchSeedApplied ??= Boolean(session.sdkSessionId);
  }
  return session;
}

/** From here on the session is known to everybody. */
export function registerSession({ sessions, automations }: Ground, session: ManagedSession): void {
  // Also runs for a session that is listed already, when its unreadable file has come back; the
  // same id then keeps a single entry.
  sessions.set(session.id, session);
  openSessionDraft(session.id);
  restoreMode(session);
  automations.noteSession(session);
}
