/** Questions to a connection's provider that need no session: its models, and whether it works. */
import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { say, tellFailure } from '../../i18n/say.ts';
import { getLlmConnection } from '../../config/llm/llm-connection-store.ts';
import {
  classifyAnthropicCredential,
  getDefaultProviderType,
  type CustomEndpointConfig,
  type LlmAuthType,
  type LlmConnection,
} from '../../config/llm/llm-connections.ts';
import { parseValidationError } from '../../config/llm/error-texts.ts';
import { getCredentialManager } from '../../credentials/manager.ts';
import { messageOf } from '../../utils/message-of.ts';
import { withinLimit } from '../../utils/within-limit.ts';
import type { BaseAgent } from '../base-agent.ts';
import { BACKEND_CAPABILITIES, providerTypeToAgentProvider, type AgentProvider } from './capabilities.ts';
import type { ConnectionCheckResult, ModelFetchCredentials, ModelFetchResult } from './drivers/types.ts';
import { resolveDriverRuntime } from './factory.ts';
import type { BackendHostRuntimeContext } from './runtime-paths.ts';

const FETCH_TIMEOUT_MS = 30_000;
const TEST_TIMEOUT_MS = 20_000;

/** Passes a failure on unchanged: whoever asks has a list to fall back to. */
export async function fetchBackendModels(request: {
  connection: LlmConnection;
  credentials: ModelFetchCredentials;
  hostRuntime: BackendHostRuntimeContext;
  timeoutMs?: number;
}): Promise<ModelFetchResult> {
  const { connection, hostRuntime, timeoutMs = FETCH_TIMEOUT_MS } = request;
  const provider = providerTypeToAgentProvider(connection.providerType);
  const { driver, resolvedPaths } = resolveDriverRuntime(provider, hostRuntime);
  // Comes before any question to the driver, so that one which needs the host prepared finds it
  // done. Drivers without this step are simply used as they are.
  driver.initializeHostRuntime?.({ hostRuntime, resolvedPaths });
  if (!driver.fetchModels) throw new Error(`Model discovery not implemented for provider: ${provider}`);
  // The resolved values follow the spread, so the default limit replaces a `timeoutMs` that is
  // missing from the request.
  return driver.fetchModels({ ...request, resolvedPaths, timeoutMs });
}

/**
 * Asks in steps: is the connection stored, are its credentials there, does its driver accept it.
 * The first "no" ends the check. The steps run inside the `try`, so one that throws also comes
 * back as a failed result, with its message put through `parseValidationError`.
 */
export async function validateStoredBackendConnection(request: {
  slug: string;
  hostRuntime: BackendHostRuntimeContext;
}): Promise<ConnectionCheckResult> {
  const { slug, hostRuntime } = request;
  try {
    const connection = getLlmConnection(slug);
    if (!connection) return tellFailure(say('engine.connection.gone'));
    const credentialManager = getCredentialManager();
    const { authType, providerType } = connection;
    if (!(await credentialManager.hasLlmCredentials(slug, authType, providerType))) {
      return tellFailure(say('engine.connection.missing'));
    }
    const { driver, resolvedPaths } = resolveDriverRuntime(providerTypeToAgentProvider(providerType), hostRuntime);
    driver.initializeHostRuntime?.({ hostRuntime, resolvedPaths });
    // A driver without a check of its own has nothing more to ask, so stored credentials are
    // enough for success.
    if (!driver.validateStoredConnection) return { success: true };
    // Without `await` a rejected promise would leave the function past the `catch`.
    return await driver.validateStoredConnection({ slug, connection, credentialManager, hostRuntime, resolvedPaths });
  } catch (error) {
    return tellFailure(parseValidationError(messageOf(error)));
  }
}

/** What a connection under test is, as far as its provider needs to know. */
type ConnectionHint = Pick<LlmConnection, 'providerType' | 'piAuthProvider' | 'customEndpoint'>;

/**
 * Derives from the entries of a setup which provider type to test, before any connection is
 * stored.
 */
export function resolveSetupTestConnectionHint(setup: {
  provider: AgentProvider;
  baseUrl?: string;
  piAuthProvider?: string;
  customEndpoint?: CustomEndpointConfig;
}): ConnectionHint {
  const { provider, baseUrl, piAuthProvider, customEndpoint } = setup;
  // Outside `pi` the address alone decides: with one the type is `pi_compat`, without one
  // `anthropic`.
  if (provider !== 'pi') return { providerType: baseUrl ? 'pi_compat' : 'anthropic' };
  // A custom endpoint counts only together with an address. If that is missing or just blanks, the
  // endpoint is dropped and the plain `pi` type is tested.
  if (!customEndpoint || !baseUrl?.trim()) return { providerType: 'pi', piAuthProvider };
  // The protocol decides here, and replaces the `piAuthProvider` that was passed in:
  // 'anthropic-messages' gives `anthropic`, any other api `openai`.
  const protocolProvider = customEndpoint.api === 'anthropic-messages' ? 'anthropic' : 'openai';
  return { providerType: 'pi_compat', piAuthProvider: protocolProvider, customEndpoint };
}

interface BackendTestRequest {
  provider: AgentProvider;
  apiKey: string;
  allowEmptyApiKey?: boolean;
  model: string;
  baseUrl?: string;
  connection?: ConnectionHint;
  hostRuntime: BackendHostRuntimeContext;
  timeoutMs?: number;
}

/** Tries a key and an address, and stores neither. Never throws. */
export async function testBackendConnection(request: BackendTestRequest): Promise<ConnectionCheckResult> {
  // Blanks around a pasted key are removed first, so a key made up of blanks counts as empty.
  const apiKey = request.apiKey.trim();
  if (!apiKey && !request.allowEmptyApiKey) return tellFailure(say('engine.setup.keyRequired'));
  try {
    const timeoutMs = request.timeoutMs ?? TEST_TIMEOUT_MS;
    const { driver, resolvedPaths } = resolveDriverRuntime(request.provider, request.hostRuntime);
    // The trimmed key and the limit follow the spread and so override the request's own. A driver
    // without this test, or one that gives no answer, leaves the decision to the steps below.
    const answer = await driver.testConnection?.({ ...request, apiKey, resolvedPaths, timeoutMs });
    if (answer) return answer;
    // The coding agent would look for a stored key, and find another one than that under test.
    if (request.provider !== 'anthropic') return { success: false, error: 'The connection names no provider' };
    // Awaited here so that a failure while the agent is made or asked still reaches the `catch`.
    return await askAgent(await makeTestAgent(request, apiKey), timeoutMs);
  } catch (error) {
    return tellFailure(error);
  }
}

/**
 * An endpoint outweighs the form of the key. Only these three values can come back, which is why
 * `makeTestAgent` may rule out `environment` and `none` with a cast.
 */
function testAuthType(hint: ConnectionHint | undefined, isBearer: boolean): LlmAuthType {
  if (hint?.providerType === 'pi_compat') return 'api_key_with_endpoint';
  return isBearer ? 'bearer_token' : 'api_key';
}

async function makeTestAgent(request: BackendTestRequest, apiKey: string): Promise<BaseAgent> {
  const { provider, model, connection: hint, hostRuntime } = request;
  // A blank address becomes undefined, so neither the connection nor the environment gets an empty
  // one.
  const baseUrl = request.baseUrl?.trim() || undefined;
  const createdAt = Date.now();
  // The random part keeps two tests apart that start in the same millisecond; the session id is
  // built from this slug too.
  const slug = `__test-${createdAt}-${randomUUID().slice(0, 8)}`;
  // Decides two things that must agree: the auth type of the connection and the variable that
  // carries the key.
  const isBearer = classifyAnthropicCredential(apiKey) === 'oauth_bearer';
  const authType = testAuthType(hint, isBearer);
  // The hint is spread first, so the fields written out here win over it.
  const connection: LlmConnection = {
    ...hint,
    slug,
    name: 'Temporary Connection Test',
    providerType: hint?.providerType ?? getDefaultProviderType(provider),
    authType,
    defaultModel: model,
    baseUrl,
    createdAt,
  };
  // Just one of the two key variables is set, never both. Without an address the spread adds
  // nothing.
  const envOverrides = {
    // The agent refuses to start without a key, also for a server that asks for none.
    [isBearer ? 'CLAUDE_CODE_OAUTH_TOKEN' : 'ANTHROPIC_API_KEY']: apiKey || 'not-needed',
    ...(baseUrl && { ANTHROPIC_BASE_URL: baseUrl }),
    // Otherwise a refused key is tried again until the time is up.
    CLAUDE_CODE_MAX_RETRIES: '0',
  };
  const home = homedir();
  const { createBackendFromResolvedContext } = await import('./create-backend.ts');
  // The connection is handed over as an object, so it need not be found under its slug. The home
  // folder serves as the workspace, as a test has none of its own.
  return createBackendFromResolvedContext({
    context: {
      connection,
      provider,
      authType: authType as Exclude<LlmAuthType, 'environment' | 'none'>,
      resolvedModel: model,
      capabilities: BACKEND_CAPABILITIES[provider],
    },
    hostRuntime,
    coreConfig: {
      workspace: { id: '__test', name: 'Connection Test', slug: '__test', rootPath: home, createdAt: 0 },
      session: { id: `test-${slug}`, workspaceRootPath: home, createdAt: 0, lastUsedAt: 0 },
      isHeadless: true,
      miniModel: model,
      envOverrides,
    },
  });
}

/**
 * Any answer with text counts as success, whatever it says; null or an empty one is reported as no
 * response.
 */
async function askAgent(agent: BaseAgent, timeoutMs: number): Promise<ConnectionCheckResult> {
  const complaint = `Connection test timed out after ${timeoutMs}ms`;
  try {
    // Awaited inside the `try`: if the promise were returned as it is, `finally` would destroy the
    // agent before it could answer.
    const answer = await withinLimit(timeoutMs, complaint, agent.runMiniCompletion('Say ok'));
    return answer ? { success: true } : tellFailure(say('engine.setup.noResponse'));
  } catch (error) {
    return tellFailure(error);
  } finally {
    // Reached after an answer, a failure and a timeout alike. After a timeout the question may
    // still be running, and the agent must not outlive the test.
    agent.destroy();
  }
}
