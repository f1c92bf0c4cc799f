import { AirEngine } from './air-engine.ts';
import type { AirHost } from '../air/host.ts';
import { createAgentServices } from '../sessions/agent-services/agent-callbacks.ts';
import { offerToTools } from '../sessions/agent-services/session-tools.ts';
import type { CreateAgent } from '../sessions/agents/create-agent.ts';
import { createSessionParts } from '../sessions/agents/session-parts.ts';
import { runPrompt } from '../sessions/automations/prompt-runs.ts';
import { PromptSessions } from '../sessions/automations/prompt-sessions.ts';
import { SessionBranching } from '../sessions/branching/branching.ts';
import { createGround } from '../sessions/ground.ts';
import { SessionImports } from '../sessions/lifecycle/imports.ts';
import { SessionLifecycle } from '../sessions/lifecycle/lifecycle.ts';
import { spawnSession } from '../sessions/lifecycle/spawn-session.ts';
import { WorkspaceWatch } from '../sessions/lifecycle/workspace-watch.ts';
import { createRecords } from '../sessions/records/records.ts';
import { SessionSharing } from '../sessions/sharing/sharing.ts';
import { SessionTitles } from '../sessions/titles/titles.ts';
import { SessionExports } from '../sessions/transfer/exports.ts';
import { createSessionTurns } from '../sessions/turns/session-turns.ts';
import { TaskSessions } from '../tasks/task-sessions.ts';
import { runAirGroups, runFlow } from './automation-runs.ts';
import { flowServices } from './tool-services.ts';
import { WorkspaceRuns } from './workspace-runs.ts';

export interface SessionManagerOptions {
  createAgent?: CreateAgent;
  /** The service that stores shares, when it is not the configured one. */
  viewerUrl?: string;
}

/** Each floor is given those below it, and hears of what is above only by the signals that it raises. */
export function createEngines({ createAgent, viewerUrl }: SessionManagerOptions, host: AirHost) {
  const turns = createSessionTurns(createSessionParts(createRecords(createGround()), createAgent));
  const { signals } = turns;
  const titles = new SessionTitles(turns);
  signals.on('turnStarted', (session, send) => titles.startForFirstMessage(session, send));
  const branching = new SessionBranching(turns);
  const sharing = new SessionSharing(turns, viewerUrl);
  const services = createAgentServices(turns);
  const lifecycle = new SessionLifecycle({ ...turns, branching, sharing });
  const living = { ...services, titles, sharing, exports: new SessionExports(turns), lifecycle };
  signals.on('agentBuilt', (session, agent) => {
    agent.onSpawnSession = (request) => spawnSession(living, session, request);
  });
  const watch = new WorkspaceWatch(turns);
  const prompts = new PromptSessions(living);

  const runs = new WorkspaceRuns({ ...turns, watch }, host);
  const air = new AirEngine(host, turns);
  const engines = {
    ...living,
    imports: new SessionImports(living),
    watch,
    prompts,
    runs,
    air,
    taskSessions: new TaskSessions(turns),
  };
  signals.on('agentBuilt', (session) => offerToTools(session.id, flowServices(runs, session)));
  signals.on('promptsReady', (place, ready) => {
    for (const prompt of ready) void runPrompt(engines, { ...place, ...prompt });
  });
  signals.on('flowsReady', (place, flows) => {
    for (const flow of flows) void runFlow(engines, place, flow);
  });
  signals.on('airGroupsReady', (place, groups) => void runAirGroups(engines, place, groups));
  return engines;
}

export type Engines = ReturnType<typeof createEngines>;
