/*
 * Builds the parts of the engine from the bottom up and hands them back as one object. A part gets
 * the ones it rests on through its constructor, so the order of construction is the order of
 * dependence. Where a lower part has to reach a higher one, it raises a signal, and the handlers
 * registered here carry that on to the titles, the watch, the runs, the canvases or the
 * automations.
 */
import { AirEngine } from './air-engine.ts';
import type { AirHost } from '../air/host.ts';
import { connectAgent } from '../sessions/agent-services/agent-callbacks.ts';
import { offerToTools } from '../sessions/agent-services/session-tools.ts';
import type { CreateAgent } from '../sessions/agents/create-agent.ts';
import { createSessionParts } from '../sessions/agents/session-parts.ts';
import { runPrompt, PromptSessions } from '../sessions/automations/prompt-runs.ts';
import { createGround } from '../sessions/ground.ts';
import { SessionLifecycle } from '../sessions/lifecycle/lifecycle.ts';
import { Safekeeping } from '../sessions/lifecycle/safekeeping.ts';
import { spawnSession } from '../sessions/lifecycle/spawn-session.ts';
import { WorkspaceWatch } from '../sessions/lifecycle/workspace-watch.ts';
import { createRecords } from '../sessions/records/records.ts';
import { SessionSharing } from '../sessions/sharing/sharing.ts';
import { SessionTitles } from '../sessions/titles/titles.ts';
import { createSessionTurns } from '../sessions/turns/session-turns.ts';
import { runAirGroups, runFlow } from './automation-runs.ts';
import { flowServices } from './tool-services.ts';
import { WorkspaceRuns } from './workspace-runs.ts';

export interface SessionManagerOptions {
  createAgent?: CreateAgent;
  /** The service that stores shares, when it is not the configured one. */
  viewerUrl?: string;
}

/** Each floor is given those below it, and what it raises reaches those above it here. */
export function createEngines({ createAgent, viewerUrl }: SessionManagerOptions, host: AirHost) {
  const turns = createSessionTurns(createSessionParts(createRecords(createGround()), createAgent));
  const titles = new SessionTitles(turns);
  const sharing = new SessionSharing(turns, viewerUrl);
  const safekeeping = new Safekeeping();
  const lifecycle = new SessionLifecycle({ ...turns, sharing, safekeeping });
  const watch = new WorkspaceWatch({ ...turns, lifecycle });
  const prompts = new PromptSessions({ ...turns, lifecycle });
  const runs = new WorkspaceRuns({ ...turns, watch }, host);
  const air = new AirEngine(host, turns.events);
  const engines = { ...turns, titles, sharing, safekeeping, lifecycle, watch, prompts, runs, air };

  const { signals } = turns;
  signals.on('sessionChanged', (session) => watch.sessionFileChanged(session));
  signals.on('turnStarted', (session, send) => titles.startForFirstMessage(session, send));
  // Runs for each agent that is built, because the callback is a field of the agent object: one
  // built later for the same session would otherwise be without it.
  signals.on('agentBuilt', (session, agent) => {
    connectAgent(turns, session, agent);
    agent.onSpawnSession = (request) => spawnSession(engines, session, request);
    offerToTools(session.id, flowServices(runs, session));
  });
  signals.on('sessionDeleting', (session) => runs.stopTaskOf(session));
  signals.on('workspaceClosing', (workspaceId) => {
    runs.detach(workspaceId);
    // The id must be passed on: without one, `close` lets go of the canvas runs of all workspaces.
    air.close(workspaceId);
  });
  signals.on('promptsReady', (place, ready) => {
    for (const prompt of ready) void runPrompt(engines, { ...place, ...prompt });
  });
  // No promise is awaited, so a flow that waits for its end doesn't hold up the next one.
  signals.on('flowsReady', (place, flows) => {
    for (const flow of flows) void runFlow(engines, place, flow);
  });
  // The groups go over in one call, since `runAirGroups` compares them with each other to find
  // which must wait for an earlier one.
  signals.on('airGroupsReady', (place, groups) => void runAirGroups(engines, place, groups));
  return engines;
}

export type Engines = ReturnType<typeof createEngines>;
