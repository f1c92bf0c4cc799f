import type { AirBlock } from '@velto/shared/air/spec';
import type { CreateSessionOptions, Session } from '@velto/shared/protocol/sessions';
import type { AirHost, Place } from '../host.ts';

export const BLOCK_SESSION_PREFIX = 'Air · ';

/** Short prompt, few tools and only the block's own connectors: runs begin alike, and come from the model's cache. */
export function createBlockSession(
  host: AirHost,
  { workspace }: Place,
  { model, llmConnection, permissionMode = 'safe', sources = [] }: AirBlock,
  title: string,
  overrides: CreateSessionOptions = {},
): Promise<Session> {
  const options: CreateSessionOptions = {
    hidden: true,
    name: BLOCK_SESSION_PREFIX + (title || 'block'),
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
