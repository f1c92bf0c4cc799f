import { existsSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import {
  createAgentSession,
  createBashToolDefinition,
  defineTool,
  DefaultResourceLoader,
  SettingsManager,
  type AgentSession,
  type BashSpawnContext,
} from '@earendil-works/pi-coding-agent';
import type { PiInit } from '@velto/shared/agent/pi/protocol';
import { openConversation } from './conversations.ts';
import { createFileTools } from './file-tools.ts';
import type { HostExtension } from './host-extension.ts';
import type { Models } from './models.ts';

/** Only tools that the permission rules know, and those of the host. */
const TOOLS = ['read', 'bash', 'edit', 'write', 'ls', 'mcp__*'];

/** Commands run as in the user's shell: this process's environment holds the account of the model's connection. */
const createShellTool = ({ cwd, commandVariables, gitBashPath }: PiInit) => {
  // Where it has gone since, the library finds another one.
  const shellPath = gitBashPath && existsSync(gitBashPath) ? gitBashPath : undefined;
  const spawnHook = (context: BashSpawnContext) => {
    const variables = Object.entries({ ...context.env, ...commandVariables });
    return { ...context, env: Object.fromEntries(variables.map(([name, value]) => [name, value ?? undefined])) };
  };
  return defineTool(createBashToolDefinition(cwd, { spawnHook, shellPath }));
};

/** Left to itself the library runs the extensions of the working folder and reads the user's own sign-ins. */
export async function createSession(init: PiInit, models: Models, extension: HostExtension): Promise<AgentSession> {
  const { cwd, ripgrepPath } = init;
  const agentDir = join(init.sessionPath || init.workspaceRootPath, 'pi', 'agent');
  process.env.PI_CODING_AGENT_DIR = agentDir;
  if (ripgrepPath) process.env.PATH = [process.env.PATH, dirname(ripgrepPath)].filter(Boolean).join(delimiter);
  // A WebSocket would go past the interceptor.
  const settingsManager = SettingsManager.inMemory({ transport: 'sse' });
  const resourceLoader = new DefaultResourceLoader({
    cwd,
    agentDir,
    settingsManager,
    noExtensions: true,
    noSkills: true,
    noPromptTemplates: true,
    noThemes: true,
    noContextFiles: true,
    extensionFactories: [(api) => extension.install(api)],
  });
  await resourceLoader.reload();
  const { session } = await createAgentSession({
    cwd,
    agentDir,
    settingsManager,
    resourceLoader,
    modelRuntime: models.runtime,
    model: models.find(init.model),
    thinkingLevel: init.thinkingLevel,
    sessionManager: openConversation(init),
    customTools: [createShellTool(init), ...createFileTools(cwd)],
    tools: ripgrepPath ? [...TOOLS, 'grep'] : TOOLS,
  });
  // Requests that nobody asked for would cost the user money.
  session.setCacheWarmingMode('off');
  return session;
}
