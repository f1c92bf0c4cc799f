/*
 * Builds the callbacks through which the events of an agent's stream reach the rest of the engine.
 * They share one session and mostly pass an event on to the part of the engine that handles it,
 * while shell commands and token usage are written to the session right here. The turn loop
 * applies its events through such a host, and also uses one for its own warnings and failures.
 */
import { DEFAULT_TOKEN_USAGE } from '@velto/core/index';
import type { SessionParts } from '../agents/session-parts.ts';
import { resolveToolDisplayMeta } from '../agents/tool-display.ts';
import { recordAnchor } from '../records/anchors.ts';
import { resolveContext } from '../records/backend-context.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';
import { withAccountPage } from './account-page.ts';
import type { AgentEventHost } from './agent-events.ts';
import { addTurnUsage } from './completion.ts';
import { armAutoRetry, attemptAuthRetry } from './turn-retries.ts';
import { queueUndelivered } from './waiting-messages.ts';

/** Connects the stream of a session's agent to the rest of the engine. */
export function createAgentEventHost(engine: SessionParts, session: ManagedSession): AgentEventHost {
  const { events, background, requests } = engine;
  return {
    emit: (type, fields) => events.emit(session, type, fields),
    queueDelta: (text, turnId) => events.queueDelta(session.id, session.workspace.id, text, turnId),
    displayMeta: (toolName, input) => resolveToolDisplayMeta(toolName, input, session.workspace.rootPath),
    anchorReply: (messageId, turnId) => recordAnchor(session, resolveContext(session).provider, messageId, turnId),
    taskBackgrounded: (event) => background.started(session, event),
    shellBackgrounded({ shellId, command }) {
      if (command) session.background.shellCommands.set(shellId, command);
    },
    taskProgress: (toolUseId, seconds) => background.progressed(session, toolUseId, seconds),
    taskCompleted: (event) => background.completed(session, event),
    compactionCompleted() {
      // Nobody waits for this save, so the stream goes on; without the catch a failed one would be
      // an unhandled rejection.
      requests
        .markCompactionComplete(session)
        .catch((error: unknown) => sessionLogger().error('The end of a compaction was not saved:', error));
    },
    memoryCleared: () => requests.cancelAll(session),
    retryAfterAuthFailure: (code) => attemptAuthRetry(engine, session, code),
    // The connection is looked up when the error comes, because the session may have changed it
    // since the host was built.
    withWayOut: (error) => withAccountPage(error, resolveContext(session).connection),
    sourceActivated: () => armAutoRetry(session),
    steerUndelivered: (message) => queueUndelivered(session, message),
    addUsage(turnUsage) {
      // One report feeds two counts: usage belongs to the session and outlasts the turn, run
      // belongs to the current turn alone.
      const { usage, run } = addTurnUsage(session.tokenUsage ?? DEFAULT_TOKEN_USAGE, turnUsage);
      session.tokenUsage = usage;
      if (session.turn) session.turn.run = run;
    },
  };
}
