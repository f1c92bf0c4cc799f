/*
 * Provides the workspace and the model connections that the playground's stage hands to its
 * components in place of real ones. They are plain constants, shared by everything that imports
 * them.
 */
import type { LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import type { Workspace } from '@velto/shared/config/types';

/**
 * The stage uses this id both for its window and for the workspace atom, so the two always agree.
 */
export const PLAYGROUND_WORKSPACE: Workspace = {
  id: 'playground-workspace',
  name: 'Playground',
  slug: 'playground',
  rootPath: '/mock/workspaces/playground-workspace',
  createdAt: Date.now(),
};

/**
 * The default of the two connections; just one of them may carry `isDefault`.
 */
export const SAMPLE_CONNECTION: LlmConnectionWithStatus = {
  slug: 'anthropic-api',
  name: 'Anthropic (API Key)',
  providerType: 'anthropic',
  authType: 'api_key',
  createdAt: 0,
  isAuthenticated: true,
  isDefault: true,
};

/** A second one, so that model pickers offer to switch. */
export const CUSTOM_CONNECTION: LlmConnectionWithStatus = {
  slug: 'pi-openrouter',
  name: 'OpenRouter (pi_compat)',
  providerType: 'pi_compat',
  authType: 'api_key_with_endpoint',
  baseUrl: 'https://router.example.com/v1',
  customEndpoint: { api: 'openai-completions' },
  models: ['deepseek/deepseek-chat', 'qwen/qwen-2.5-coder-32b'],
  defaultModel: 'deepseek/deepseek-chat',
  createdAt: 0,
  isAuthenticated: true,
  isDefault: false,
};
