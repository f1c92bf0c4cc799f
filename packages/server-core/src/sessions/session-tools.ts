import { registerSessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import type { SessionEngine } from './engine.ts';
import type { ManagedSession } from './types.ts';

/** Gives the tools of a session's agent their ways into the engine. */
export function registerSessionTools(_engine: SessionEngine, session: ManagedSession): void {
  registerSessionScopedToolCallbacks(session.id, {});
}
