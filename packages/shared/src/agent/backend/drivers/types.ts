import type { Said } from '@velto/core/said';
import type { LlmConnection, CustomEndpointConfig, LlmAuthType } from '../../../config/llm/llm-connections.ts';
import type { ModelDefinition } from '../../../config/models.ts';
import type { CredentialManager } from '../../../credentials/manager.ts';
import type { AgentProvider, BackendCapabilities } from '../capabilities.ts';
import type { BackendHostRuntimeContext, BackendRuntimePaths } from '../runtime-paths.ts';
import type { BackendConfig, BackendRuntime } from '../types.ts';

/** What a backend is told; absent when the connection needs no stored credential. */
export type BackendAuthType = Exclude<LlmAuthType, 'environment' | 'none'>;

/** What a session resolves to. */
export interface BackendContext {
  connection: LlmConnection | null;
  provider: AgentProvider;
  authType?: BackendAuthType;
  /** Empty when a coding-agent connection names no model. */
  resolvedModel: string;
  capabilities: BackendCapabilities;
}

export interface ProviderOptions {
  /** Replaces the connection's own. */
  piAuthProvider?: string;
}

/** The caller's part of an agent's configuration; the factory adds the connection's. */
export type CoreBackendConfig = Omit<
  BackendConfig,
  'provider' | 'providerType' | 'authType' | 'connectionSlug' | 'runtime'
>;

interface HostArgs {
  hostRuntime: BackendHostRuntimeContext;
  resolvedPaths: BackendRuntimePaths;
}

export interface DriverBuildArgs extends HostArgs {
  context: BackendContext;
  coreConfig: CoreBackendConfig;
  providerOptions?: ProviderOptions;
}

export interface ConnectionCheckResult {
  success: boolean;
  error?: string;
  said?: Said;
  shouldRefreshModels?: boolean;
  /** A credential is stored, but the provider was not asked. */
  isUntried?: boolean;
}

export interface ModelFetchResult {
  models: ModelDefinition[];
  serverDefault?: string;
}

export interface ModelFetchCredentials {
  apiKey?: string;
  oauthAccessToken?: string;
  oauthRefreshToken?: string;
}

export interface FetchModelsArgs extends HostArgs {
  connection: LlmConnection;
  credentials: ModelFetchCredentials;
  timeoutMs: number;
}

export interface ValidateStoredArgs extends HostArgs {
  slug: string;
  connection: LlmConnection;
  credentialManager: CredentialManager;
}

export interface TestConnectionArgs extends HostArgs {
  provider: AgentProvider;
  apiKey: string;
  model: string;
  baseUrl?: string;
  connection?: { providerType?: string; piAuthProvider?: string; customEndpoint?: CustomEndpointConfig };
  timeoutMs: number;
}

/** Where the providers differ; a missing hook means that the factory's general way serves. */
export interface BackendDriver {
  provider: AgentProvider;
  initializeHostRuntime?(args: HostArgs): void;
  /** Throws to refuse the build. */
  prepareRuntime?(args: DriverBuildArgs): void;
  buildRuntime(args: DriverBuildArgs): BackendRuntime;
  fetchModels?(args: FetchModelsArgs): Promise<ModelFetchResult>;
  validateStoredConnection?(args: ValidateStoredArgs): Promise<ConnectionCheckResult>;
  /** Null when the driver has no test of its own for this connection. */
  testConnection?(args: TestConnectionArgs): Promise<ConnectionCheckResult | null>;
}
