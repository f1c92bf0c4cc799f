/** What windows and the server exchange about LLM connections, sign-in and first setup. */
import type { Said } from '@velto/core/said';
import type {
  ConnectionModel,
  CustomEndpointConfig,
  LlmAuthType,
  LlmConnection,
  ModelSelectionMode,
} from '../config/llm/llm-connections.ts';

/** A credential that a window shows but does not know. Whatever contains it is never stored. */
export const MASKED_CREDENTIAL = '••••';
export const isMaskedCredential = (credential: string): boolean => credential.includes('••');

export interface ClaudeOAuthIdentityDto {
  account?: { uuid?: string; emailAddress?: string };
  organization?: { uuid?: string; name?: string };
}

/** Sets up a connection or signs it in again. A field that is absent leaves the stored value as it is. */
export interface LlmConnectionSetup {
  /** For a new connection a template's key, or that key with "-2", "-3" and so on. */
  slug: string;
  /** Signs in again; never creates a connection. */
  updateOnly?: boolean;
  /** Null or blank goes back to the provider's own address. */
  baseUrl?: string | null;
  credential?: string;
  defaultModel?: string | null;
  models?: ConnectionModel[] | null;
  modelSelectionMode?: ModelSelectionMode;
  /** Counts only together with a base URL. */
  customEndpoint?: CustomEndpointConfig;
  piAuthProvider?: string;
  iamCredentials?: { accessKeyId: string; secretAccessKey: string; sessionToken?: string };
  awsRegion?: string;
  bedrockAuthMethod?: 'iam_credentials' | 'environment';
  oauthIdentity?: ClaudeOAuthIdentityDto;
  /** What a pasted Claude credential turned out to be. */
  anthropicAuthType?: Extract<LlmAuthType, 'oauth' | 'bearer_token' | 'api_key'>;
}

/** Only what changes: a whole record from a window would bring back the models that it saw last. */
export type LlmConnectionChange = Pick<LlmConnection, 'slug'> & Partial<LlmConnection>;

export interface TestLlmConnectionParams {
  /** The backend that will serve the connection. */
  provider: 'anthropic' | 'pi';
  /** May be empty for a server on this machine. */
  apiKey: string;
  baseUrl?: string;
  model?: string;
  piAuthProvider?: string;
  customEndpoint?: CustomEndpointConfig;
}

export interface ConnectionActionResult {
  success: boolean;
  /** A text for the user. */
  error?: string;
  said?: Said;
}

export type TestLlmConnectionResult = ConnectionActionResult;

/** A model of the coding agent's library with its prices, in US dollars for a million tokens. */
export interface PiModelInfo {
  /** With the prefix "pi/", as connections store it. */
  id: string;
  name: string;
  costInput: number;
  costOutput: number;
  contextWindow: number;
  reasoning: boolean;
}

export interface PiProviderModels {
  /** Dearest first: at most the ten dearest and the ten cheapest, and the suggested ones. */
  models: PiModelInfo[];
  totalCount: number;
  /** The ids of a best, a usual and a cheap one. */
  suggested?: string[];
}

export interface PiApiKeyProvider {
  key: string;
  label: string;
  placeholder: string;
}

export interface DeviceCodeNotice {
  userCode: string;
  verificationUri: string;
}

export interface ChatGptOAuthStart {
  flowId: string;
  state: string;
  authUrl: string;
}

/** The default connection's auth type in the words of the old application-wide setting. */
export type LegacyBillingType = 'api_key' | 'oauth_token' | 'bearer_token' | 'cloud' | 'none';

export interface BillingState {
  /** Null only when there is no default connection. */
  type: LegacyBillingType | null;
  hasCredentials: boolean;
  apiKey: string | null;
  claudeOAuthToken: string | null;
  migrationRequired?: { reason: string; message: string };
}

export interface SetupNeeds {
  needsBillingConfig: boolean;
  needsCredentials: boolean;
  isFullyConfigured: boolean;
  needsMigration?: { reason: string; message: string };
}

export type ClaudeOAuthStartResult = { success: true; authUrl: string } | { success: false; error: string };

export type ClaudeCodeExchangeResult =
  | { success: true; token: string; identity?: ClaudeOAuthIdentityDto }
  | { success: false; error: string };

export interface StoredConnectionTest extends ConnectionActionResult {
  /** A credential is stored, but the provider was not asked. */
  isUntried?: boolean;
}
