import { resolveBackendContext, type BackendContext } from '@velto/shared/agent/backend/factory';
import { loadWorkspaceConfig } from '@velto/shared/workspaces/config';
import type { ManagedSession } from '../types.ts';

/** What decides who answers in a session. */
interface Place extends Pick<ManagedSession, 'llmConnection' | 'model'> {
  workspace: { rootPath: string };
}

/** The connection, backend and model that the session would run on now. */
export const resolveContext = ({ workspace, llmConnection, model }: Place): BackendContext =>
  resolveBackendContext({
    sessionConnectionSlug: llmConnection,
    workspaceDefaultConnectionSlug: loadWorkspaceConfig(workspace.rootPath)?.defaults?.defaultLlmConnection,
    managedModel: model,
  });

export const supportsBranching = (session: Place): boolean => resolveContext(session).provider !== 'cursor';
