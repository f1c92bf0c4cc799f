import { resolveSessionConnection } from '@velto/shared/agent/backend/factory';
import type { AirBlock } from '@velto/shared/air/spec';
import type { LlmConnection } from '@velto/shared/config/llm/llm-connections';
import type { CreateSessionOptions, Session } from '@velto/shared/protocol/sessions';
import { loadWorkspaceConfig } from '@velto/shared/workspaces/config';
import type { AirHost, Place } from './host.ts';

export const BLOCK_SESSION_PREFIX = 'Air · ';

/** What a block, or a session, asks. One that names no connection follows the default. */
export const connectionFor = (place: Place, { llmConnection }: Pick<AirBlock, 'llmConnection'>): LlmConnection | null =>
  resolveSessionConnection(
    llmConnection,
    loadWorkspaceConfig(place.workspace.rootPath)?.defaults?.defaultLlmConnection,
  );

/** Short prompt, few tools and only the block's own connectors: runs begin alike, and come from the model's cache. */
export function createBlockSession(
  host: AirHost,
  { workspace }: Place,
  { model, llmConnection, permissionMode = 'safe', sources = [] }: AirBlock,
  title: string,
  overrides: CreateSessionOptions = {},
): Promise<Session> {
  const name = BLOCK_SESSION_PREFIX + (title || 'block');
  const options: CreateSessionOptions = {
    hidden: true,
    name,
    // The title is made of the prompt, which another block may have written.
    agentWords: { [name]: permissionMode },
    systemPromptPreset: 'air-block',
    model,
    llmConnection,
    permissionMode,
    enabledSourceSlugs: sources,
    workingDirectory: workspace.rootPath,
    ...overrides,
  };
  return host.createSession(workspace.id, options, { emitCreatedEvent: false });
}
