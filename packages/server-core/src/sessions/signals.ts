import type { PendingAirGroupRun, PendingFlowInvocation, PendingPrompt } from '@velto/shared/automations/events';
import type { NeedsUser } from '@velto/shared/protocol/sessions';
import type { SessionAgent } from './agent.ts';
import type { ManagedSession, QueuedSend, Turn } from './types.ts';

/** Where automations run, and how many may set off one another. */
export interface AutomationPlace {
  workspaceId: string;
  workspaceRootPath: string;
  maxDepth: number;
}

/** What the floors of the session engine tell those above them. */
export interface SessionSignals {
  /** Its record was changed by ourselves, which the watcher of its file may see late or not at all. */
  sessionChanged: [session: ManagedSession];
  /** Nothing is taken, written or started for it any more. */
  sessionDeleting: [session: ManagedSession];
  workspaceClosing: [workspaceId: string];
  /** Before its first use: whoever serves agents connects to it now. */
  agentBuilt: [session: ManagedSession, agent: SessionAgent];
  turnStarted: [session: ManagedSession, send: QueuedSend];
  /** Messages wait, and no turn runs that would take them up at its end. */
  messagesWait: [session: ManagedSession];
  /** The next message that waits has its turn. */
  turnOver: [session: ManagedSession];
  /** The agent may have gone on by itself. */
  agentFree: [session: ManagedSession];
  signInRefused: [session: ManagedSession, turn: Turn, errorCode: string];
  needsUser: [session: ManagedSession, status: NeedsUser];
  /** No background task of the session runs any more. */
  backgroundDrained: [sessionId: string];
  promptsReady: [place: AutomationPlace, prompts: PendingPrompt[]];
  flowsReady: [place: AutomationPlace, flows: PendingFlowInvocation[]];
  airGroupsReady: [place: AutomationPlace, groups: PendingAirGroupRun[]];
}

type Listener<Values extends unknown[]> = (...values: Values) => void;

/** Told by whoever is below, who knows nothing of the listeners. */
export class Signals<Told extends { [Name in keyof Told]: unknown[] }> {
  readonly #listeners: { [Name in keyof Told]?: Set<Listener<Told[Name]>> } = {};

  on<Name extends keyof Told>(name: Name, listener: Listener<Told[Name]>): () => void {
    const listeners = (this.#listeners[name] ??= new Set());
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  /** At once, in the order of subscribing. A listener that throws fails whoever raises the signal, as a call would. */
  raise<Name extends keyof Told>(name: Name, ...values: Told[Name]): void {
    for (const listener of this.#listeners[name] ?? []) listener(...values);
  }
}
