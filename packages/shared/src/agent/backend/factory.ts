import { rm } from 'node:fs/promises';
import { delimiter, dirname, join } from 'node:path';
import { getDefaultLlmConnection, getLlmConnection } from '../../config/llm/llm-connection-store.ts';
import { connectionModelId, isCustomEndpoint, type LlmConnection } from '../../config/llm/llm-connections.ts';
import { DEFAULT_MODEL, getModelProvider, normalizeDeprecatedModelId } from '../../config/models.ts';
import { findOfferedModel } from '../../config/models/models-bedrock.ts';
import { BACKEND_CAPABILITIES, providerTypeToAgentProvider, type AgentProvider } from './capabilities.ts';
import { DRIVER_REGISTRY, type BackendAuthType, type BackendContext, type BackendDriver } from './drivers/index.ts';
import {
  resolveBackendRuntimePaths,
  resolveRipgrepPath,
  type BackendHostRuntimeContext,
  type BackendRuntimePaths,
} from './runtime-paths.ts';

export type * from './drivers/types.ts';
export type { BackendHostRuntimeContext } from './runtime-paths.ts';

const BACKEND_AUTH_TYPES: ReadonlySet<string> = new Set<BackendAuthType>([
  'api_key',
  'api_key_with_endpoint',
  'oauth',
  'bearer_token',
  'iam_credentials',
  'service_account_file',
]);

const backendAuthType = (authType: string | undefined): BackendAuthType | undefined =>
  authType !== undefined && BACKEND_AUTH_TYPES.has(authType) ? (authType as BackendAuthType) : undefined;

/** The session's own connection, else the workspace's, else the application's; a deleted one is passed over. */
export function resolveSessionConnection(
  sessionSlug?: string | null,
  workspaceDefaultSlug?: string | null,
): LlmConnection | null {
  for (const slug of [sessionSlug, workspaceDefaultSlug, getDefaultLlmConnection()]) {
    const connection = slug && getLlmConnection(slug);
    if (connection) return connection;
  }
  return null;
}

export function resolveModelForProvider(
  provider: AgentProvider,
  managedModel?: string | null,
  connection?: Partial<Pick<LlmConnection, 'providerType' | 'defaultModel' | 'models' | 'baseUrl'>> | null,
): string {
  const offered = connection?.models?.map(connectionModelId) ?? [];
  // What its provider has retired, another server may still serve.
  const isOwnServer = isCustomEndpoint({ providerType: provider, ...connection });
  const current = (id: string) => (isOwnServer ? id : normalizeDeprecatedModelId(id));
  let model = managedModel ? current(managedModel) : undefined;
  const owner = model && getModelProvider(model);
  // Copilot, Cursor and gateways offer some of Claude's models under the very names that Claude has for them.
  if (owner && owner !== provider && !offered.includes(model!)) model = undefined;
  let fallback = connection?.defaultModel ? current(connection.defaultModel) : undefined;
  if (provider !== 'pi') return model || fallback || DEFAULT_MODEL;
  if (offered.length) {
    model &&= findOfferedModel(model, offered);
    if (fallback && !offered.includes(fallback)) fallback = offered[0];
  }
  return model || fallback || '';
}

export function contextOf(connection: LlmConnection | null, managedModel?: string | null): BackendContext {
  const provider = providerTypeToAgentProvider(connection?.providerType);
  return {
    connection,
    provider,
    authType: backendAuthType(connection?.authType),
    resolvedModel: resolveModelForProvider(provider, managedModel, connection),
    capabilities: BACKEND_CAPABILITIES[provider],
  };
}

interface SessionBackendSettings {
  sessionConnectionSlug?: string | null;
  workspaceDefaultConnectionSlug?: string | null;
  managedModel?: string | null;
}

export const resolveBackendContext = (settings: SessionBackendSettings): BackendContext =>
  contextOf(
    resolveSessionConnection(settings.sessionConnectionSlug, settings.workspaceDefaultConnectionSlug),
    settings.managedModel,
  );

export function getProviderDriver(provider: AgentProvider): BackendDriver {
  const driver = DRIVER_REGISTRY[provider];
  if (!driver) throw new Error(`No backend driver registered for provider: ${provider}`);
  return driver;
}

export function resolveDriverRuntime(
  provider: AgentProvider,
  hostRuntime: BackendHostRuntimeContext,
): { driver: BackendDriver; resolvedPaths: BackendRuntimePaths } {
  return { driver: getProviderDriver(provider), resolvedPaths: resolveBackendRuntimePaths(hostRuntime) };
}

/** For the shells of agents, behind what the user has installed. */
function offerRipgrep(path: string | undefined): void {
  const folders = process.env.PATH?.split(delimiter) ?? [];
  if (path && !folders.includes(dirname(path))) process.env.PATH = [...folders, dirname(path)].join(delimiter);
}

/** Run once by the host; a missing program fails only the agents that need it. */
export function initializeBackendHostRuntime({ hostRuntime }: { hostRuntime: BackendHostRuntimeContext }): void {
  offerRipgrep(resolveRipgrepPath(hostRuntime));
  for (const provider of getAvailableProviders()) {
    const { driver, resolvedPaths } = resolveDriverRuntime(provider, hostRuntime);
    driver.initializeHostRuntime?.({ hostRuntime, resolvedPaths });
  }
}

export const resolveBackendHostTooling = ({ hostRuntime }: { hostRuntime: BackendHostRuntimeContext }) => ({
  ripgrepPath: resolveRipgrepPath(hostRuntime),
});

/** Deletes the readable copies of credentials that an API bridge of these sources may have left. */
export async function cleanupSourceRuntimeArtifacts(workspaceRootPath: string, slugs: string[]): Promise<void> {
  for (const slug of slugs) {
    await rm(join(workspaceRootPath, 'sources', slug, '.credential-cache.json'), { force: true });
  }
}

export const getAvailableProviders = (): AgentProvider[] => ['anthropic', 'pi'];
export const detectProvider = (_authType: string): AgentProvider => 'anthropic';
