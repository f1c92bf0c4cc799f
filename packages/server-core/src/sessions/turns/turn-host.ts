import { DEFAULT_TOKEN_USAGE } from '@velto/core/index';
import type { AgentEventHost } from './agent-events.ts';
import { addTurnUsage } from './completion.ts';
import { recordAnchor } from '../records/anchors.ts';
import type { SessionEngine } from '../engine.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import { resolveToolDisplayMeta } from '../agents/tool-display.ts';
import type { ManagedSession } from '../types.ts';

type Engine = Pick<SessionEngine, 'events' | 'agents' | 'inbox' | 'retries' | 'background' | 'requests' | 'auth'>;

/** Connects the stream of a session's agent to the rest of the engine. */
export function createAgentEventHost(engine: Engine, session: ManagedSession): AgentEventHost {
  const { events, background, inbox, retries, requests } = engine;
  return {
    emit: (type, fields) => events.emit(session, type, fields),
    queueDelta: (text, turnId) => events.queueDelta(session.id, session.workspace.id, text, turnId),
    displayMeta: (toolName, input) => resolveToolDisplayMeta(toolName, input, session.workspace.rootPath),
    anchorReply: (messageId, turnId) =>
      recordAnchor(session, engine.agents.resolveContext(session).provider, messageId, turnId),
    taskBackgrounded: (event) => background.started(session, event),
    shellBackgrounded({ shellId, command }) {
      if (command) session.background.shellCommands.set(shellId, command);
    },
    taskProgress: (toolUseId, seconds) => background.progressed(session, toolUseId, seconds),
    taskCompleted: (event) => background.completed(session, event),
    compactionCompleted() {
      requests
        .markCompactionComplete(session)
        .catch((error: unknown) => sessionLogger().error('The end of a compaction was not saved:', error));
    },
    memoryCleared() {
      requests.cancelOpenQuestions(session);
      engine.auth.cancelOpen(session);
    },
    retryAfterAuthFailure: (code) => retries.attemptAuthRetry(session, code),
    sourceActivated: () => retries.armAutoRetry(session),
    steerUndelivered: (message) => inbox.queueUndelivered(session, message),
    addUsage(turnUsage) {
      const { usage, run } = addTurnUsage(session.tokenUsage ?? DEFAULT_TOKEN_USAGE, turnUsage);
      session.tokenUsage = usage;
      if (session.turn) session.turn.run = run;
    },
  };
}
