import { resolveBackendContext } from '@velto/shared/agent/backend/factory';
import { loadConfigDefaults } from '@velto/shared/config/defaults';
import { getLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { connectionModelId, type LlmConnection } from '@velto/shared/config/llm/llm-connections';
import { findOfferedModel } from '@velto/shared/config/models/models-bedrock';
import { getDefaultThinkingLevel } from '@velto/shared/config/settings';
import { loadProjectById } from '@velto/shared/projects/storage';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { loadWorkspaceConfig } from '@velto/shared/workspaces/config';
import { EngineError } from '@velto/shared/i18n/say';
import { isValidWorkingDirectory, withHome } from '../../domain/path-validation.ts';

/** What a new session begins with: its maker's wishes, then the defaults of project, workspace and application. */
export function newSessionFields(rootPath: string, options: CreateSessionOptions): CreateSessionOptions {
  const defaults = loadWorkspaceConfig(rootPath)?.defaults ?? {};
  const llmConnection = options.llmConnection && getLlmConnection(options.llmConnection)?.slug;
  // An automation may name a connection that was removed since, and a model of it.
  const isRemoved = Boolean(options.llmConnection) && !llmConnection;
  const model = isRemoved ? workspaceModel({ ...defaults, model: options.model }, undefined) : options.model;
  return {
    ...options,
    llmConnection: llmConnection || undefined,
    // A branch goes on as its parent did.
    model: model ?? (options.branchFromSessionId ? undefined : workspaceModel(defaults, llmConnection)),
    permissionMode:
      options.permissionMode ?? defaults.permissionMode ?? loadConfigDefaults().workspaceDefaults.permissionMode,
    enabledSourceSlugs: options.enabledSourceSlugs ?? defaults.enabledSourceSlugs ?? undefined,
    thinkingLevel: options.thinkingLevel ?? defaults.thinkingLevel ?? getDefaultThinkingLevel(),
    workingDirectory: chooseWorkingDirectory(rootPath, options),
  };
}

/** By this connection's name for it. One that was chosen on another may be unknown here, and would be refused. */
export const findOwnModel = ({ models = [] }: Pick<LlmConnection, 'models'>, modelId: string): string | undefined =>
  models.length > 0 ? findOfferedModel(modelId, models.map(connectionModelId)) : modelId;

/** The workspace's model was chosen for its connection; another one may not serve it. */
export function workspaceModel(
  { model, defaultLlmConnection }: { model?: string | null; defaultLlmConnection?: string | null },
  connectionSlug: string | undefined,
): string | undefined {
  if (!model) return undefined;
  const { connection, resolvedModel } = resolveBackendContext({
    workspaceDefaultConnectionSlug: defaultLlmConnection,
    managedModel: model,
  });
  if (connectionSlug && connectionSlug !== connection?.slug) return undefined;
  // The connection that it was chosen for may have been removed, or another one chosen since.
  return connection ? findOwnModel(connection, resolvedModel) : resolvedModel;
}

function chooseWorkingDirectory(rootPath: string, options: CreateSessionOptions): string | undefined {
  const { workingDirectory: asked, projectId } = options;
  if (asked === 'none') return undefined;
  if (asked && asked !== 'user_default') {
    const folder = withHome(asked);
    const check = isValidWorkingDirectory(folder);
    if (!check.valid) throw new EngineError(check.reason);
    return folder;
  }
  const project = projectId && !asked ? loadProjectById(rootPath, projectId) : null;
  const defaults = [project?.config.workingDirectory, loadWorkspaceConfig(rootPath)?.defaults?.workingDirectory];
  // A default whose folder is gone must not keep the user from starting a session.
  return defaults.find((path) => path && isValidWorkingDirectory(path).valid) ?? undefined;
}
