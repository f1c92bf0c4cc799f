/** Loaded with the first agent: the backends and their libraries are a quarter of the application. */
import { getLlmConnection } from '../../config/llm/llm-connection-store.ts';
import {
  getDefaultProviderType,
  isValidProviderAuthCombination,
  type LlmConnection,
} from '../../config/llm/llm-connections.ts';
import type { BaseAgent } from '../base-agent.ts';
import { ClaudeAgent } from '../claude/claude-agent.ts';
import { CursorAgent } from '../cursor/cursor-agent.ts';
import { PiAgent } from '../pi/pi-agent.ts';
import { providerTypeToAgentProvider } from './capabilities.ts';
import type { BackendContext, CoreBackendConfig, ProviderOptions } from './drivers/index.ts';
import { contextOf, resolveDriverRuntime } from './factory.ts';
import type { BackendHostRuntimeContext } from './runtime-paths.ts';
import type { BackendConfig } from './types.ts';

export { loadSdk } from '../claude/sdk.ts';

/** Constructs the agent of the configuration's provider. */
export function createBackend(config: BackendConfig): BaseAgent {
  if (config.provider === 'anthropic') return new ClaudeAgent(config);
  if (config.provider === 'pi') return new PiAgent(config);
  if (config.provider === 'cursor') return new CursorAgent(config);
  throw new Error(`Unknown provider: ${config.provider}`);
}

export const createAgent = createBackend;

interface BuildRequest {
  context: BackendContext;
  coreConfig: CoreBackendConfig;
  hostRuntime: BackendHostRuntimeContext;
  providerOptions?: ProviderOptions;
}

/** Throws when the provider's driver refuses, as when its program is missing. */
export function createBackendFromResolvedContext(request: BuildRequest): BaseAgent {
  const { context, coreConfig, hostRuntime } = request;
  const { connection, provider } = context;
  const { driver, resolvedPaths } = resolveDriverRuntime(provider, hostRuntime);
  const args = { ...request, resolvedPaths };
  driver.prepareRuntime?.(args);
  return createBackend({
    ...coreConfig,
    provider,
    providerType: connection?.providerType ?? getDefaultProviderType(provider),
    authType: context.authType ?? (provider === 'pi' ? 'api_key' : undefined),
    model: context.resolvedModel,
    connectionSlug: connection?.slug,
    runtime: driver.buildRuntime(args),
  });
}

/** Records of early versions name a `type` in place of their provider's. */
type StoredConnection = Omit<LlmConnection, 'providerType'> &
  Partial<Pick<LlmConnection, 'providerType'>> & { type?: string };

export const connectionTypeToProvider = (type?: string): LlmConnection['providerType'] =>
  type === 'openai' || type === 'openai-compat' ? 'pi' : 'anthropic';

/** Has no runtime record, so a coding agent that is built from it can't start its process. */
export function createConfigFromConnection(connection: StoredConnection, baseConfig: CoreBackendConfig): BackendConfig {
  const providerType = connection.providerType ?? connectionTypeToProvider(connection.type);
  return {
    ...baseConfig,
    provider: providerTypeToAgentProvider(providerType),
    providerType,
    authType: connection.authType,
    connectionSlug: connection.slug,
    model: baseConfig.model || connection.defaultModel,
  };
}

/** For short jobs such as titles, which run on a connection without a session's agent. */
export function createBackendFromConnection(
  slug: string,
  baseConfig: CoreBackendConfig,
  hostRuntime?: BackendHostRuntimeContext,
  providerOptions?: ProviderOptions,
): BaseAgent {
  const connection = getLlmConnection(slug);
  if (!connection) throw new Error(`LLM connection not found: ${slug}`);
  const { providerType, authType, name } = connection;
  if (!isValidProviderAuthCombination(providerType, authType)) {
    throw new Error(
      `Invalid LLM connection configuration: provider '${providerType}' does not support auth type '${authType}'. ` +
        `Please update the connection settings for '${name}'.`,
    );
  }
  const context = contextOf(connection, baseConfig.model);
  if (!hostRuntime) {
    return createBackend(createConfigFromConnection(connection, { ...baseConfig, model: context.resolvedModel }));
  }
  return createBackendFromResolvedContext({ context, coreConfig: baseConfig, hostRuntime, providerOptions });
}
