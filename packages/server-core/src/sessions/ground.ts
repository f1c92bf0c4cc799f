import { CompletionListeners } from './completion-listeners.ts';
import { SessionEvents } from './events.ts';
import { type SessionSignals, Signals } from './signals.ts';
import type { ManagedSession } from './types.ts';
import { WorkspaceAutomations } from './workspace-automations.ts';

/** What every floor of the engine stands on: the sessions, and the ways to tell what happens to them. */
export function createGround() {
  const signals = new Signals<SessionSignals>();
  const sessions = new Map<string, ManagedSession>();
  return {
    sessions,
    signals,
    events: new SessionEvents(),
    completion: new CompletionListeners(),
    automations: new WorkspaceAutomations(signals, sessions),
  };
}

export type Ground = ReturnType<typeof createGround>;
