/*
 * Types shared by the wizard's state, its screens and the code that connects. A `ProviderChoice`
 * is what the user picks, an `ApiSetupMethod` is how the connection is then made, and the submit
 * records carry what the forms collected.
 */
import type {
  CustomEndpointApi,
  CustomEndpointConfig,
  ModelSelectionMode,
} from '@velto/shared/config/llm/llm-connections';
import type { GitBashStatus } from '@velto/shared/protocol/host';
import type { LlmConnectionSetup } from '@velto/shared/protocol/llm-connections';

export type ApiKeyMethod = 'anthropic_api_key' | 'pi_api_key';
export type DeviceCodeMethod = 'pi_copilot_oauth' | 'pi_xai_oauth' | 'pi_kimi_oauth';
/**
 * The groups matter to the flow: key methods wait for a form, device code methods show a code
 * during the sign-in, and the other three are each handled on their own.
 */
export type ApiSetupMethod = ApiKeyMethod | DeviceCodeMethod | 'claude_oauth' | 'pi_chatgpt_oauth' | 'cursor_cli';

export type ProviderChoice = 'claude' | 'chatgpt' | 'copilot' | 'grok' | 'kimi' | 'cursor' | 'api_key' | 'local';
export type OnboardingStep = 'welcome' | 'git-bash' | 'provider-select' | 'local-model' | 'credentials' | 'complete';
export type LoginStatus = 'idle' | 'waiting' | 'success' | 'error';
export type CredentialStatus = 'idle' | 'validating' | 'success' | 'error';

export interface OnboardingState {
  step: OnboardingStep;
  /** The screens go by `credentialStatus`, also during a sign-in. */
  loginStatus: LoginStatus;
  credentialStatus: CredentialStatus;
  completionStatus: 'saving' | 'complete';
  /**
   * Null until a provider is chosen or a method is given at the start.
   */
  apiSetupMethod: ApiSetupMethod | null;
  isExistingUser: boolean;
  errorMessage?: string;
  /**
   * Undefined before the first check and also after a check that failed.
   */
  gitBashStatus?: GitBashStatus;
  isCheckingGitBash?: boolean;
  isRecheckingGitBash?: boolean;
}

export interface LocalModelSubmitData {
  baseUrl: string;
  /** The first of `models`. */
  model: string;
  models: string[];
}

export interface ApiKeySubmitData extends Pick<
  LlmConnectionSetup,
  'iamCredentials' | 'awsRegion' | 'bedrockAuthMethod'
> {
  apiKey: string;
  /** Absent for the provider's own address. */
  baseUrl?: string;
  connectionDefaultModel?: string;
  models?: string[];
  piAuthProvider?: string;
  modelSelectionMode?: ModelSelectionMode;
  customEndpoint?: CustomEndpointConfig;
}

export interface ApiKeyInitialValues {
  apiKey?: string;
  baseUrl?: string;
  /** All models, with commas between them. */
  connectionDefaultModel?: string;
  activePreset?: string;
  models?: string[];
  customApi?: CustomEndpointApi;
  /**
   * Lets the key field stay empty in an edit, as long as the address doesn't lead to another
   * server.
   */
  hasStoredKey?: boolean;
  awsRegion?: string;
  bedrockAuthMethod?: ApiKeySubmitData['bedrockAuthMethod'];
}
