/*
 * Assembles the session engine by filling one shared object, field by field. Most parts receive
 * that object itself rather than the parts they need, so they can refer to each other in circles,
 * and each finds the others there once everything is built. The price is that a constructor may
 * use only what was assigned before it.
 */
import { AirEngine } from '../air/air-engine.ts';
import type { AirHost } from '../air/host.ts';
import { WorkspaceRuns } from '../runs/workspace-runs.ts';
import { TaskSessions } from '../tasks/task-sessions.ts';
import { AgentRuntime } from './agents/agent-runtime.ts';
import type { CreateAgent } from './agents/create-agent.ts';
import { WorkspaceAutomations } from './automations/workspace-automations.ts';
import { BackgroundTasks } from './background/background-tasks.ts';
import { SessionBranching } from './branching/branching.ts';
import { SessionBrowser } from './browser/session-browser.ts';
import { SessionSharing } from './sharing/sharing.ts';
import { SessionExports } from './transfer/exports.ts';
import { SessionImports } from './transfer/imports.ts';
import { CompletionListeners } from './turns/completion.ts';
import type { SessionEngine } from './engine.ts';
import { SessionEvents } from './events.ts';
import { SessionHistory } from './records/history.ts';
import { SessionLifecycle } from './lifecycle/lifecycle.ts';
import { PermissionModes } from './requests/permission-modes.ts';
import { PermissionRequests } from './requests/permission-requests.ts';
import { SessionProperties } from './records/properties.ts';
import { ReadState } from './records/read-state.ts';
import { AuthRequests } from './sources/auth-requests.ts';
import { SessionSources } from './sources/session-sources.ts';
import { SessionTitles } from './titles/titles.ts';
import { Inbox } from './turns/inbox.ts';
import { Interruptions } from './turns/interruptions.ts';
import { TurnRetries } from './turns/turn-retries.ts';
import { Turns } from './turns/turns.ts';
import { UserRequests } from './requests/user-requests.ts';
import { WorkspaceWatch } from './lifecycle/workspace-watch.ts';

export interface SessionManagerOptions {
  /**
   * Passed on as it is, also when undefined, so the default is up to `AgentRuntime`.
   */
  createAgent?: CreateAgent;
  /** The service that stores shares, when it is not the configured one. */
  viewerUrl?: string;
}

/**
 * Lifts readonly while the fields are being assigned; the return type of `createEngine` puts it
 * back for everyone else.
 */
type Mutable<T> = { -readonly [Key in keyof T]: T[Key] };

/** Builds every concern around the one record through which they see each other. */
export function createEngine({ createAgent, viewerUrl }: SessionManagerOptions, host: AirHost): SessionEngine {
  // The cast claims a complete engine when only `sessions` exists. The compiler will therefore not
  // notice a field that is forgotten below, nor a constructor that reads one too early and gets
  // undefined.
  const engine = { sessions: new Map() } as Partial<Mutable<SessionEngine>> as Mutable<SessionEngine>;
  // Has to precede `AirEngine`, which is handed this value and not the engine, so it could not
  // pick up a later assignment.
  engine.events = new SessionEvents();
  engine.completion = new CompletionListeners();
  engine.history = new SessionHistory(engine);
  engine.agents = new AgentRuntime(engine, createAgent);
  engine.inbox = new Inbox(engine);
  engine.turns = new Turns(engine);
  engine.interruptions = new Interruptions(engine);
  engine.retries = new TurnRetries(engine);
  engine.background = new BackgroundTasks(engine);
  engine.permissions = new PermissionRequests(engine);
  engine.modes = new PermissionModes(engine);
  engine.requests = new UserRequests(engine);
  engine.sources = new SessionSources(engine);
  // Starts without a host or a server. Until one of them is set on it, sessions get no browser
  // callbacks.
  engine.browser = new SessionBrowser(engine);
  engine.auth = new AuthRequests(engine);
  engine.titles = new SessionTitles(engine);
  engine.readState = new ReadState(engine);
  engine.properties = new SessionProperties(engine);
  engine.lifecycle = new SessionLifecycle(engine);
  engine.branching = new SessionBranching(engine);
  engine.sharing = new SessionSharing(engine, viewerUrl);
  engine.exports = new SessionExports(engine);
  engine.imports = new SessionImports(engine);
  engine.watch = new WorkspaceWatch(engine);
  engine.automations = new WorkspaceAutomations(engine);
  // The runs and the air engine share the one host given by the caller.
  engine.runs = new WorkspaceRuns(engine, host);
  engine.air = new AirEngine(host, engine.events);
  engine.taskSessions = new TaskSessions(engine);
  // The first moment at which every part can be reached, so work that crosses from one to another
  // belongs after this return.
  return engine;
}
