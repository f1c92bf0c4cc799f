import type { AgentRuntime } from './agent-runtime.ts';
import type { BackgroundTasks } from './background-tasks.ts';
import type { CompletionListeners } from './completion.ts';
import type { SessionEvents } from './events.ts';
import type { SessionHistory } from './history.ts';
import type { SessionLifecycle } from './lifecycle.ts';
import type { PermissionModes } from './permission-modes.ts';
import type { PermissionRequests } from './permission-requests.ts';
import type { SessionProperties } from './properties.ts';
import type { ReadState } from './read-state.ts';
import type { SessionTitles } from './titles.ts';
import type { Inbox } from './inbox.ts';
import type { Interruptions } from './interruptions.ts';
import type { TurnRetries } from './turn-retries.ts';
import type { Turns } from './turns.ts';
import type { ManagedSession } from './types.ts';
import type { UserRequests } from './user-requests.ts';
import type { WorkspaceWatch } from './workspace-watch.ts';

/** The concerns of the session manager, as each of them sees the others. */
export interface SessionEngine {
  readonly sessions: Map<string, ManagedSession>;
  readonly events: SessionEvents;
  readonly history: SessionHistory;
  readonly agents: AgentRuntime;
  readonly inbox: Inbox;
  readonly turns: Turns;
  readonly interruptions: Interruptions;
  readonly retries: TurnRetries;
  readonly completion: CompletionListeners;
  readonly background: BackgroundTasks;
  readonly permissions: PermissionRequests;
  readonly modes: PermissionModes;
  readonly requests: UserRequests;
  readonly titles: SessionTitles;
  readonly readState: ReadState;
  readonly properties: SessionProperties;
  readonly lifecycle: SessionLifecycle;
  readonly watch: WorkspaceWatch;
}
