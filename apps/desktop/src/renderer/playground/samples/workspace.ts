import type { LlmConnectionWithStatus } from '@velto/shared/config/llm-connections';
import type { Workspace } from '@velto/shared/config/types';

export const PLAYGROUND_WORKSPACE: Workspace = {
  id: 'playground-workspace',
  name: 'Playground',
  slug: 'playground',
  rootPath: '/mock/workspaces/playground-workspace',
  createdAt: Date.now(),
};

export const SAMPLE_CONNECTION: LlmConnectionWithStatus = {
  slug: 'anthropic-api',
  name: 'Anthropic (API Key)',
  providerType: 'anthropic',
  authType: 'api_key',
  createdAt: 0,
  isAuthenticated: true,
  isDefault: true,
};
