/*
 * Gathers the parts of the session manager under one type, so that a part can name the others it
 * works with by property instead of importing their classes as values. It holds no behaviour, and
 * its imports are all type imports that vanish at run time, so parts that refer to each other
 * through it form no import cycle there.
 */
import type { AgentRuntime } from './agents/agent-runtime.ts';
import type { BackgroundTasks } from './background/background-tasks.ts';
import type { SessionBranching } from './branching/branching.ts';
import type { SessionSharing } from './sharing/sharing.ts';
import type { SessionExports } from './transfer/exports.ts';
import type { SessionImports } from './transfer/imports.ts';
import type { CompletionListeners } from './turns/completion.ts';
import type { SessionEvents } from './events.ts';
import type { SessionHistory } from './records/history.ts';
import type { SessionLifecycle } from './records/lifecycle.ts';
import type { PermissionModes } from './requests/permission-modes.ts';
import type { PermissionRequests } from './requests/permission-requests.ts';
import type { SessionProperties } from './records/properties.ts';
import type { ReadState } from './records/read-state.ts';
import type { SessionTitles } from './records/titles.ts';
import type { Inbox } from './turns/inbox.ts';
import type { Interruptions } from './turns/interruptions.ts';
import type { TurnRetries } from './turns/turn-retries.ts';
import type { Turns } from './turns/turns.ts';
import type { ManagedSession } from './types.ts';
import type { UserRequests } from './requests/user-requests.ts';
import type { WorkspaceWatch } from './records/workspace-watch.ts';

/** The concerns of the session manager, as they see one another. Each takes a `Pick` of those that it needs. */
export interface SessionEngine {
  /**
   * Keyed by session id. `readonly` fixes the reference, not the content: whoever holds the map
   * can add and delete sessions, and the others see it at once.
   */
  readonly sessions: Map<string, ManagedSession>;
  /**
   * All parts have to share one instance. It keeps collected text and held-back events per
   * session, and with two of them a finished reply could overtake its last delta.
   */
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
  readonly branching: SessionBranching;
  readonly sharing: SessionSharing;
  readonly exports: SessionExports;
  readonly imports: SessionImports;
  readonly watch: WorkspaceWatch;
}
