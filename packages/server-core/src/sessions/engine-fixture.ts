/*
 * Runs a session manager inside the current process, with agents that play a script where a model
 * would be asked. `startEngine` gives the manager a factory for such agents and a sink; each push
 * lands in one array, from which `events` and `heard` read. The sink is set before the manager
 * initializes, so pushes from that phase are kept too. `close` has to be awaited before another
 * engine uses the same folder.
 */
import type { AgentAttachment, AgentEvent } from '@velto/shared/agent/backend/types';
import type { CoreBackendConfig } from '@velto/shared/agent/backend/factory';
import { ensureFirstWorkspace } from '@velto/shared/config/first-run';
import { getWorkspaces } from '@velto/shared/config/workspaces';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { SessionEvent, SessionEventOf, SessionEventType } from '@velto/shared/protocol/sessions';
import { createHeadlessPlatform } from '../platform/headless.ts';
import type { Logger } from '../platform/types.ts';
import type { EventSink, PushTarget } from '../transport/types.ts';
import type { SessionAgent } from './agent.ts';
import type { CreateAgent } from './agents/create-agent.ts';
import { setSessionPlatform } from './runtime-hooks.ts';
import { SessionManager } from '../engines/session-manager.ts';

export interface Asked {
  message: string;
  context?: string;
  attachments?: AgentAttachment[];
  agent: ScriptedAgent;
  /** Settles when the engine stops the turn. */
  stopped: Promise<void>;
}

/** One turn as an agent would report it. */
export type Script = (asked: Asked) => AsyncIterable<AgentEvent> | Iterable<AgentEvent>;

export interface ScriptedAgent extends SessionAgent {
  /** What the engine asked of it, in order, as in "chat Hello". */
  calls: string[];
  title: string | null;
  /** What the engine built it with. */
  config?: CoreBackendConfig;
}

export function createScriptedAgent(script: Script): ScriptedAgent {
  // Shared by the running turn and both interrupts. `chat` puts a fresh one in at the start of a
  // turn, so a stop that came earlier does not end the turn after it.
  let stop = Promise.withResolvers<void>();
  // A count, not a flag: when two turns overlap and one ends, it goes from 2 to 1 and
  // `isProcessing` stays true.
  let running = 0;
  const calls: string[] = [];
  const note =
    (name: string) =>
    (...values: unknown[]) =>
      void calls.push([name, ...values].join(' '));
  const interrupt = (name: string) => (reason?: string) => {
    // Without a reason this reads "forceAbort undefined", while `note` leaves undefined empty, as
    // `join` does.
    calls.push(`${name} ${reason}`);
    // This settles `stopped` and no more. The script has to watch that promise and return by
    // itself, or the turn runs on.
    stop.resolve();
  };
  const agent: ScriptedAgent = {
    calls,
    title: null,
    // A generator's body starts with the first pull, so a chat that nobody iterates is not
    // recorded.
    async *chat(message, attachments, options) {
      calls.push(`chat ${message}`);
      stop = Promise.withResolvers();
      running++;
      try {
        yield* script({ message, context: options?.context, attachments, agent, stopped: stop.promise });
      } finally {
        // Also reached when the script throws or the engine leaves its loop early.
        running--;
      }
    },
    isProcessing: () => running > 0,
    forceAbort: interrupt('forceAbort'),
    interruptForHandoff: interrupt('interruptForHandoff'),
    respondToPermission: note('respondToPermission'),
    setModel: note('setModel'),
    setThinkingLevel: note('setThinkingLevel'),
    setPermissionMode: note('setPermissionMode'),
    setAllSources: () => {},
    setSourceServers: () => {},
    updateWorkingDirectory: note('updateWorkingDirectory'),
    getCurrentTurnUserMessage: () => null,
    // Reads `title` at the time of the call, so a test may set it after the agent was built.
    generateTitle: async () => agent.title,
    regenerateTitle: async () => agent.title,
    runMiniCompletion: async () => null,
    startProcess: async () => void calls.push('startProcess'),
    dispose: note('dispose'),
  };
  return agent;
}

type Heard = { channel: string; target: PushTarget; args: unknown[] };

export interface TestEngine {
  manager: SessionManager;
  workspaceId: string;
  /** Every push, in order. */
  pushes: Heard[];
  agents: ScriptedAgent[];
  /** Changes each agent that is built from now on. */
  onAgent?(agent: ScriptedAgent): void;
  events(sessionId: string): SessionEvent[];
  /** Resolves with the first event of the type that came at or after `from`. */
  heard<Type extends SessionEventType>(type: Type, sessionId: string, from?: number): Promise<SessionEventOf<Type>>;
  /** Sends a message and waits for the end of its turn. */
  ask(sessionId: string, message: string): Promise<void>;
  close(): Promise<void>;
}

const SILENT: Logger = { info() {}, warn() {}, error() {}, debug() {} };

/** A whole engine over the configuration folder of this process, with agents that follow a script. */
export async function startEngine(script: Script, logger = SILENT, viewerUrl?: string): Promise<TestEngine> {
  setSessionPlatform({ ...createHeadlessPlatform({ appVersion: '1.0.0' }), logger });
  // Further down, `getWorkspaces()[0]!` counts on at least one workspace.
  ensureFirstWorkspace();
  const agents: ScriptedAgent[] = [];
  const createAgent: CreateAgent = (_context, config) => {
    const agent = createScriptedAgent(script);
    agent.config = config;
    agents.push(agent);
    // The hook comes after `config` is set and the agent is listed, so it can use both. `engine`
    // is assigned further down: an agent built before that would make this line throw.
    engine.onAgent?.(agent);
    return agent;
  };
  const manager = new SessionManager({ createAgent, viewerUrl });
  const pushes: Heard[] = [];
  const waiting = new Set<() => void>();
  const sink: EventSink = (channel, target, ...args) => {
    pushes.push({ channel, target, args });
    for (const wake of waiting) wake();
  };
  manager.setEventSink(sink);
  await manager.initialize();

  const events = (sessionId: string) =>
    pushes
      .filter(({ channel }) => channel === RPC_CHANNELS.sessions.EVENT)
      .map(({ args }) => args[0] as SessionEvent)
      .filter((event) => event.sessionId === sessionId);
  const engine: TestEngine = {
    manager,
    workspaceId: getWorkspaces()[0]!.id,
    pushes,
    agents,
    events,
    // `from` counts the events of this session, not all pushes: with 2, its first two events are
    // passed over.
    async heard(type, sessionId, from = 0) {
      for (;;) {
        const found = events(sessionId).find((event, index) => index >= from && event.type === type);
        if (found) return found as SessionEventOf<typeof type>;
        // No await stands between the search and the registration, so no push can slip through. A
        // wake-up for some other event just leads to another round.
        const next = Promise.withResolvers<void>();
        waiting.add(next.resolve);
        await next.promise;
        waiting.delete(next.resolve);
      }
    },
    ask: (sessionId, message) => manager.sendMessage(sessionId, message),
    async close() {
      await manager.stopAgents();
      // What an ending turn saves would else arrive in the folder of the next test.
      await manager.flushAllSessions();
      manager.cleanup();
    },
  };
  return engine;
}
