/*
 * Makes the agents that do the sessions' work, from backends that are imported only when one is
 * first needed. A session's own agent comes from a resolved context and a ready core config
 * through a replaceable function, while a short side job gets a headless agent directly from a
 * connection. Both are told where the app and its resources lie. The side agent is returned only
 * after its postInit has succeeded; a session's agent is returned without it, and AgentRuntime
 * runs that step.
 */
import type { BackendContext, BackendHostRuntimeContext, CoreBackendConfig } from '@velto/shared/agent/backend/factory';
import type { LlmConnection } from '@velto/shared/config/llm/llm-connections';
import type { SessionAgent } from '../agent.ts';
import { sessionPlatform } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';
import { agentEnvironment, miniModelOf } from './agent-config.ts';

/** How an agent comes into being; tests put their own here. */
export type CreateAgent = (
  context: BackendContext,
  coreConfig: CoreBackendConfig,
  hostRuntime: BackendHostRuntimeContext,
) => SessionAgent | Promise<SessionAgent>;

/**
 * The import runs on the first call and later calls get the same module, so AgentRuntime.preload
 * can pay for the loading early.
 */
export const loadBackends = () => import('@velto/shared/agent/backend/create-backend');

export const createRealAgent: CreateAgent = async (context, coreConfig, runtime) => {
  const { createBackendFromResolvedContext } = await loadBackends();
  return createBackendFromResolvedContext({
    context,
    coreConfig,
    hostRuntime: runtime,
    providerOptions: { piAuthProvider: context.connection?.piAuthProvider },
  });
};

export function hostRuntime(): BackendHostRuntimeContext {
  // Without a platform, or with fields left out, the working directory serves as the root and the
  // app counts as not packaged; resourcesPath may stay undefined.
  const { appRootPath = process.cwd(), resourcesPath, isPackaged = false } = sessionPlatform() ?? {};
  return { appRootPath, resourcesPath, isPackaged };
}

/** An agent for one short job beside a session's own; the caller disposes it. */
export async function createTemporaryAgent(
  { id, workspace }: Pick<ManagedSession, 'id' | 'workspace'>,
  connection: LlmConnection,
  idPrefix: string,
): Promise<SessionAgent> {
  const miniModel = miniModelOf(connection);
  const now = Date.now();
  const { createBackendFromConnection } = await loadBackends();
  // The job runs under an id of its own: prefix 'title' and session 's1' give 'title-s1', which
  // keeps it apart from the session's agent.
  const agent: SessionAgent = createBackendFromConnection(
    connection.slug,
    {
      workspace,
      miniModel,
      isHeadless: true,
      envOverrides: agentEnvironment(workspace.rootPath, miniModel),
      session: {
        id: `${idPrefix}-${id}`,
        workspaceRootPath: workspace.rootPath,
        llmConnection: connection.slug,
        createdAt: now,
        lastUsedAt: now,
      },
    },
    hostRuntime(),
    { piAuthProvider: connection.piAuthProvider },
  );
  try {
    await agent.postInit?.();
  } catch (error) {
    // The caller never receives an agent whose postInit failed, so nobody else could dispose it.
    agent.dispose();
    throw error;
  }
  return agent;
}
