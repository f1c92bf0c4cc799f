import type { AgentSession } from '@velto/shared/agent/backend/types';
import type { BackendContext, CoreBackendConfig } from '@velto/shared/agent/backend/factory';
import {
  getMiniModel,
  isCompatProvider,
  modelSupportsImages,
  type LlmConnection,
} from '@velto/shared/config/llm/llm-connections';
import { backendHooks } from './agent-hooks.ts';
import { shellJobEnvironment } from '../background/shell-jobs.ts';
import type { SessionRecords } from '../records/records.ts';
import { sessionPlatform } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';

/** For titles, summaries and single questions. */
export const miniModelOf = (connection: LlmConnection | null): string | undefined =>
  (connection && getMiniModel(connection)) ?? connection?.defaultModel;

/** What an agent is built with, whatever its backend. */
export function coreConfigOf(
  engine: SessionRecords,
  session: ManagedSession,
  { connection, resolvedModel }: BackendContext,
): CoreBackendConfig {
  const miniModel = miniModelOf(connection);
  const platform = sessionPlatform();
  return {
    workspace: session.workspace,
    // A chat may note a model that has been retired since.
    session: { ...toAgentSession(session), model: session.model && resolvedModel },
    thinkingLevel: session.thinkingLevel,
    systemPromptPreset: session.systemPromptPreset,
    isAnswerHandedOn: () => engine.completion.isAnswerHandedOn(session),
    miniModel,
    envOverrides: {
      ...agentEnvironment(session.workspace.rootPath, miniModel),
      ...shellJobEnvironment(session.id),
    },
    skipConfigWatcher: true,
    debugMode: { enabled: platform?.isDebugMode ?? false, logFilePath: platform?.getLogFilePath?.() },
    automationSystem: engine.automations.systemOf(session),
    mcpPool: session.sourcePool,
    ...backendHooks(engine, session),
  };
}

function toAgentSession(session: ManagedSession): AgentSession {
  const { workspace, id, name, workingDirectory, sdkCwd, sdkSessionId, llmConnection, projectId } = session;
  const { permissionMode = 'ask', previousPermissionMode, createdAt, lastUsedAt } = session;
  const { branchFromMessageId, branchFromSessionPath } = session;
  const { branchFromSdkSessionId, branchFromSdkCwd, branchFromSdkTurnId } = session;
  return {
    id,
    workspaceRootPath: workspace.rootPath,
    name,
    workingDirectory,
    sdkCwd,
    sdkSessionId,
    llmConnection,
    permissionMode,
    previousPermissionMode,
    projectId,
    createdAt,
    lastUsedAt,
    branchFromMessageId,
    branchFromSessionPath,
    branchFromSdkSessionId,
    branchFromSdkCwd,
    branchFromSdkTurnId,
  };
}

export const agentEnvironment = (workspaceRootPath: string, miniModel?: string): Record<string, string> => ({
  VELTO_WORKSPACE_PATH: workspaceRootPath,
  ...(miniModel ? { ANTHROPIC_DEFAULT_HAIKU_MODEL: miniModel } : {}),
});

export function filterAttachmentsForModelInput<T extends { type: string }>(
  attachments: T[] | undefined,
  connection: BackendContext['connection'],
  modelId: string,
): { attachments?: T[]; omittedImages: T[] } {
  const seesImages =
    !connection || !isCompatProvider(connection.providerType) || modelSupportsImages(connection, modelId);
  if (!attachments?.length || seesImages) return { attachments, omittedImages: [] };
  const { image = [], rest = [] } = Object.groupBy(attachments, ({ type }) => (type === 'image' ? 'image' : 'rest'));
  return { attachments: rest.length ? rest : undefined, omittedImages: image };
}
