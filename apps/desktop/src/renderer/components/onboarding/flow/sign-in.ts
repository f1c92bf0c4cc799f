import { classifyAnthropicCredential } from '@velto/shared/config/llm/llm-connections';
import { i18n } from '@velto/shared/i18n/instance';
import type { DeviceCodeNotice } from '@velto/shared/protocol/llm-connections';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { throwIfRefused } from '../../../lib/throw-if-refused.ts';
import type { DeviceCodeMethod } from '../records.ts';
import { findSlug, saveConnection, type Attempt } from './attempt.ts';

const FAILED = 'onboarding.errors.signInFailed';

export async function signInWithChatGpt(attempt: Attempt): Promise<void> {
  const slug = await findSlug('pi_chatgpt_oauth', attempt);
  attempt.signal.throwIfAborted();
  throwIfRefused(await desktopApi().startChatGptOAuth(slug, attempt.signal), FAILED);
  await saveConnection(attempt, 'pi_chatgpt_oauth', {}, slug);
}

export async function signInWithDeviceCode(
  attempt: Attempt,
  method: DeviceCodeMethod,
  showCode: (notice: DeviceCodeNotice) => void,
): Promise<void> {
  const api = desktopApi();
  const slug = await findSlug(method, attempt);
  attempt.signal.throwIfAborted();
  const isCopilot = method === 'pi_copilot_oauth';
  // The code comes while the call below is still waiting.
  const stopListening = isCopilot ? api.onCopilotDeviceCode(showCode) : api.onPiOAuthDeviceCode(showCode);
  const provider = method === 'pi_kimi_oauth' ? 'kimi-coding' : 'xai';
  const signIn = isCopilot ? api.startCopilotOAuth(slug) : api.startPiOAuth(provider, slug);
  // Left alone, the server would go on asking the provider until the code expires.
  const cancel = () => void api.cancelDeviceCodeSignIn().catch(() => undefined);
  attempt.signal.addEventListener('abort', cancel);
  try {
    throwIfRefused(await signIn, FAILED);
  } finally {
    attempt.signal.removeEventListener('abort', cancel);
    stopListening();
  }
  await saveConnection(attempt, method, {}, slug);
}

/** Opens the provider's page, which shows a code for the user to paste. */
export async function startClaudeSignIn(): Promise<void> {
  throwIfRefused(await desktopApi().startClaudeOAuth(), FAILED);
}

/** Takes the code of the sign-in, an access token or an API key. */
export async function finishClaudeSignIn(attempt: Attempt, pasted: string): Promise<void> {
  const value = pasted.trim();
  if (!value) throw new Error(i18n.t('onboarding.errors.codeRequired'));
  const kind = classifyAnthropicCredential(value);
  if (kind !== 'oauth_code') {
    const test = await desktopApi().testLlmConnectionSetup({ provider: 'anthropic', apiKey: value });
    throwIfRefused(test, 'onboarding.errors.testFailed');
    const anthropicAuthType = kind === 'oauth_bearer' ? 'bearer_token' : 'api_key';
    return saveConnection(attempt, 'claude_oauth', { credential: value, anthropicAuthType });
  }
  const slug = await findSlug('claude_oauth', attempt);
  const result = await desktopApi().exchangeClaudeCode(value, slug);
  if (!result.success) throw new Error(result.error || i18n.t(FAILED));
  // No credential: the exchange has stored the tokens, and the access token alone would replace them.
  return saveConnection(attempt, 'claude_oauth', { oauthIdentity: result.identity }, slug);
}
