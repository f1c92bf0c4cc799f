/*
 * Tests LLM connections in two ways: a setup with a key that is not stored yet, and a connection
 * that is already stored. The first checks its input, picks a model and makes a timed backend call
 * without touching the store. The second lets the backend validate by slug and, on success,
 * touches the connection and may start a model refresh. A backend call that rejects becomes a
 * failure result in both.
 */
import {
  resolveSetupTestConnectionHint,
  testBackendConnection,
  validateStoredBackendConnection,
} from '@velto/shared/agent/backend/connection-checks';
import { touchLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { getDefaultModelForConnection, setupTestRequiresApiKey } from '@velto/shared/config/llm/llm-connections';
import { parseTestConnectionError, parseValidationError, withoutSecret } from '@velto/shared/config/llm/error-texts';
import type {
  StoredConnectionTest,
  TestLlmConnectionParams,
  TestLlmConnectionResult,
} from '@velto/shared/protocol/llm-connections';
import { messageOf } from '@velto/shared/utils/message-of';
import { say, tellFailure } from '@velto/shared/i18n/say';
import { getModelRefreshService } from '../../models/index.ts';
import type { PlatformServices } from '../../platform/types.ts';
import { buildBackendHostRuntimeContext } from '../../domain/index.ts';
import { validateSetupTestInput } from './setup-rules.ts';

const SETUP_TEST_TIMEOUT_MS = 45_000;

/** Tries a key and an address before anything is stored. */
export async function testConnectionSetup(
  params: TestLlmConnectionParams,
  platform: PlatformServices,
): Promise<TestLlmConnectionResult> {
  const { provider, baseUrl, piAuthProvider, customEndpoint } = params;
  // A key of blanks counts as missing. The trimmed form is also the one sent and the one removed
  // from error texts below.
  const apiKey = (params.apiKey ?? '').trim();
  const allowEmptyApiKey = !setupTestRequiresApiKey(baseUrl);
  if (!apiKey && !allowEmptyApiKey) return tellFailure(say('engine.setup.keyRequired'));
  const input = validateSetupTestInput(params);
  if (!input.valid) return { success: false, error: input.error };

  // Nothing is stored at this point, so this hint takes the place of a connection record for the
  // backend.
  const connection = resolveSetupTestConnectionHint({ provider, baseUrl, piAuthProvider, customEndpoint });
  const { logger } = platform;
  logger.info('[LLM_CONNECTION_TEST] Testing setup', {
    provider,
    piAuthProvider,
    baseUrl,
    hasCustomEndpoint: Boolean(customEndpoint),
    providerType: connection.providerType,
  });
  // An empty model falls back to the provider's default just as a missing one does. The final
  // empty string covers providers for which no default is found.
  const model = params.model || getDefaultModelForConnection(provider, piAuthProvider) || '';
  logger.info(`[LLM_CONNECTION_TEST] Model: ${model}`);
  // This clock runs on steadily, so a change of the system time during the test can't distort the
  // duration.
  const startedAt = performance.now();
  // The catch gives a rejection the same shape as a refused test, so both pass through the logging
  // and parsing below.
  const result = await testBackendConnection({
    provider,
    apiKey,
    allowEmptyApiKey,
    model,
    baseUrl,
    connection,
    timeoutMs: SETUP_TEST_TIMEOUT_MS,
    hostRuntime: buildBackendHostRuntimeContext(platform),
  }).catch(tellFailure);
  const elapsed = Math.round(performance.now() - startedAt);
  logger.info(`[LLM_CONNECTION_TEST] ${result.success ? 'Succeeded' : 'Failed'} after ${elapsed} ms`);
  if (result.success) return { success: true };
  // The key has to come out before the log text is cut to 1000 characters. Cutting first could
  // split the key at the limit and leave a piece that no longer matches it.
  const error = result.error || say('engine.unknown.error').words;
  // Some servers repeat the key that they refuse.
  logger.warn('[LLM_CONNECTION_TEST] Error:', withoutSecret(error, apiKey).slice(0, 1000));
  return tellFailure(parseTestConnectionError(withoutSecret(error, apiKey)));
}

/** Asks a stored connection's provider whether its credential works. */
export async function testStoredConnection(slug: string, platform: PlatformServices): Promise<StoredConnectionTest> {
  const { logger } = platform;
  try {
    const hostRuntime = buildBackendHostRuntimeContext(platform);
    const { success, error, shouldRefreshModels, isUntried } = await validateStoredBackendConnection({
      slug,
      hostRuntime,
    });
    // A refusal goes back with the validation's own error text. Just thrown errors pass through
    // parseValidationError in the catch below.
    if (!success) return { success, error };
    touchLlmConnection(slug);
    // The refresh runs on after the answer, so a failing one doesn't turn a working credential
    // into a failed test. The try block can't catch it without an await, hence its own catch.
    if (shouldRefreshModels) {
      getModelRefreshService()
        .refreshNow(slug)
        .catch((failure) => logger.warn(`Model refresh failed during validation: ${messageOf(failure)}`));
    }
    logger.info(`LLM connection validated: ${slug}`);
    // Spreading a false or undefined value adds nothing, so isUntried appears in the result just
    // when it is set.
    return { success: true, ...(isUntried && { isUntried }) };
  } catch (error) {
    logger.info(`[LLM_CONNECTION_TEST] Error for ${slug}: ${messageOf(error).slice(0, 500)}`);
    return tellFailure(parseValidationError(messageOf(error)));
  }
}
