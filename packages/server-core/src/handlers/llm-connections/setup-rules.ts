/*
 * Works out and checks parts of a connection setup from the arguments alone, without reading or
 * storing anything. It derives how a custom endpoint signs in, which model a given list makes the
 * default, and whether a setup can be tested. The checks report a problem as a value with valid
 * set to false, so the caller decides how to end.
 */
import {
  connectionModelId,
  isLoopbackBaseUrl,
  type ConnectionModel,
  type CustomEndpointApi,
  type LlmAuthType,
} from '@velto/shared/config/llm/llm-connections';
import type { TestLlmConnectionParams } from '@velto/shared/protocol/llm-connections';

export { isLoopbackBaseUrl };

interface CustomEndpointSetup {
  authType: LlmAuthType;
  name?: string;
  piAuthProvider?: string;
}

/** The coding agent speaks an endpoint's protocol as the library provider that has the same one. */
const endpointPiAuthProvider = (api: CustomEndpointApi): string =>
  api === 'anthropic-messages' ? 'anthropic' : 'openai';

export function resolveCustomEndpointSetup(endpoint: {
  baseUrl?: string;
  credential?: string;
  customEndpointApi: CustomEndpointApi;
}): CustomEndpointSetup {
  const { baseUrl, credential, customEndpointApi } = endpoint;
  // Both conditions must hold: a loopback address with a credential still becomes
  // api_key_with_endpoint, so that the key is used.
  if (isLoopbackBaseUrl(baseUrl) && !credential) return { authType: 'none', name: 'Local Model' };
  return { authType: 'api_key_with_endpoint', piAuthProvider: endpointPiAuthProvider(customEndpointApi) };
}

interface ModelListCheck {
  valid: boolean;
  error?: string;
  /** Set when the list chose the default. */
  resolvedDefaultModel?: string;
}

/**
 * For the models a and b, no default resolves to a, the default b is valid as it stands, and c is
 * refused. With an empty or missing list there is nothing to compare, so any default passes.
 */
export function validateModelList(models?: readonly ConnectionModel[] | null, defaultModel?: string): ModelListCheck {
  if (!models?.length) return { valid: true };
  const ids = models.map(connectionModelId);
  if (!defaultModel) return { valid: true, resolvedDefaultModel: ids[0] };
  if (ids.includes(defaultModel)) return { valid: true };
  return { valid: false, error: `Default model "${defaultModel}" is not in the provided model list.` };
}

export function validateSetupTestInput(
  input: Pick<TestLlmConnectionParams, 'provider' | 'baseUrl' | 'piAuthProvider'>,
): { valid: boolean; error?: string } {
  // An address of blanks counts as none.
  if (input.provider !== 'pi' || !input.baseUrl?.trim() || input.piAuthProvider) return { valid: true };
  return {
    valid: false,
    error:
      'Custom endpoint in Velto Backend mode requires selecting a provider preset. For arbitrary Anthropic-compatible endpoints, use Anthropic API Key mode.',
  };
}
