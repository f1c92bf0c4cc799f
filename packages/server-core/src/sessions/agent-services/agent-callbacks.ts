/*
 * Routes what an agent reports through its callbacks to the parts of the engine that handle it,
 * with the session it belongs to. Requests that need an answer or a card go straight to their own
 * handlers. Background events, and a backend's demand for a sign-in turned into a warning, meet in
 * one switch, which changes the session, stores it, tells the windows or passes the event on.
 * Debug lines touch no session and end in a log.
 */
import type { BackgroundEvent } from '@velto/shared/agent/backend/types';
import { tell } from '@velto/shared/i18n/say';
import { DEFAULT_TOKEN_USAGE } from '@velto/shared/sessions/types';
import type { SessionAgent } from '../agent.ts';
import { modeChangedByAgent } from '../requests/permission-modes.ts';
import { agentLogger, sessionLogger } from '../runtime-hooks.ts';
import { applyAgentEvent } from '../turns/agent-events.ts';
import type { SessionTurns } from '../turns/session-turns.ts';
import { addTurnUsage } from '../turns/completion.ts';
import { createAgentEventHost } from '../turns/turn-host.ts';
import { markSteeringTaken } from '../turns/waiting-messages.ts';
import type { ManagedSession } from '../types.ts';
import { authRequested } from './auth-requests.ts';
import { planSubmitted, questionAsked } from './hand-offs.ts';
import { registerSessionTools } from './session-tools.ts';

/**
 * The details follow this marker directly, as JSON up to the end of the line.
 */
const BLOCK_MARKER = '__PERMISSION_BLOCK__';

/** Gives an agent its ways back into the engine. */
export function connectAgent(engine: SessionTurns, session: ManagedSession, agent: SessionAgent): void {
  agent.onDebug = logAgentLine;
  agent.onPermissionRequest = (request) => engine.permissions.request(session, request);
  agent.onPermissionModeChange = (mode) => modeChangedByAgent(engine, session, mode);
  agent.onPlanSubmitted = (path) => planSubmitted(engine, session, path);
  agent.onQuestionAsked = (request) => questionAsked(engine, session, request);
  agent.onAuthRequest = (request) => authRequested(engine, session, request);
  agent.onSourceActivationRequest = (slug) => engine.sources.activate(session, slug);
  agent.onBackgroundEvent = (event) => backgroundEvent(engine, session, event);
  // An error would end the turn in the windows, while the agent may work on with what it has.
  agent.onBackendAuthRequired = (message) =>
    backgroundEvent(engine, session, { type: 'info', ...tell({ message }), level: 'warning' });
  registerSessionTools(engine, session);
}

/**
 * A line with a readable record goes to the session log alone, without the text before the marker.
 * Any other line goes to the agent log whole, also when text after the JSON makes parsing fail.
 */
function logAgentLine(line: string): void {
  const marker = line.indexOf(BLOCK_MARKER);
  if (marker >= 0) {
    try {
      const details: unknown = JSON.parse(line.slice(marker + BLOCK_MARKER.length));
      return sessionLogger().info('Tool blocked by permission mode', details);
    } catch {
      // No record after all; the line is logged as it is.
    }
  }
  agentLogger().info(line);
}

/** What an agent reports beside the stream of a turn. */
function backgroundEvent(engine: SessionTurns, session: ManagedSession, event: BackgroundEvent): void {
  switch (event.type) {
    case 'info':
    case 'task_completed':
    case 'tool_result':
    case 'subagent_step':
      // A subagent's step wraps the actual event in `step`, so it is unwrapped and handled like
      // the others. Saving comes after, as it must include what the event has changed.
      applyAgentEvent(session, 'step' in event ? event.step : event, createAgentEventHost(engine, session));
      return engine.history.persist(session);
    case 'unprompted_turn':
      return void engine.inbox.followAgent(session);
    case 'steering_taken':
      return markSteeringTaken(engine, session);
    case 'stopped_turn_usage': {
      const before = session.tokenUsage ?? DEFAULT_TOKEN_USAGE;
      // These two are spread last and so win over the new sums: with 900 input tokens before, the
      // session still shows 900 afterwards, whatever the stopped turn used. The other fields take
      // the result of the addition.
      const { inputTokens, contextTokens } = before;
      // The stopped answer is no part of the conversation that the next one reads.
      session.tokenUsage = { ...addTurnUsage(before, event.usage).usage, inputTokens, contextTokens };
      // The new usage is already set on the session, so the event and the stored history carry the
      // same numbers.
      engine.events.emit(session, 'session_metadata_changed', { changes: { tokenUsage: session.tokenUsage } });
      return engine.history.persist(session);
    }
    case 'model_changed':
      // Nobody awaits this change, so its failure has to be caught here. Otherwise it would be an
      // unhandled rejection, which by default ends a Node process.
      return void engine.properties
        .setModel(session, event.model)
        .catch((error: unknown) => sessionLogger().error('The changed model was not saved:', error));
    case 'thinking_changed':
      return void engine.properties
        .setThinkingLevel(session, event.level)
        .catch((error: unknown) => sessionLogger().error('The changed thinking level was not saved:', error));
    case 'workflow_agent_completed': {
      // Only these three fields are passed on, under the event's own type, and nothing is saved
      // for it here.
      const { workflowId, agentId, agentType } = event;
      return engine.events.emit(session, event.type, { workflowId, agentId, agentType });
    }
    case 'background_query_ended':
      return engine.background.processEnded(session, `background query ended (${event.reason})`);
    // Types without a case change nothing and leave only a line in the debug log.
    default:
      sessionLogger().debug('[bg-lifecycle]', event.type, session.id);
  }
}
