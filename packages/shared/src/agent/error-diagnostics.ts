import { setTimeout as wait } from 'node:timers/promises';
import { getDefaultLlmConnection, getLlmConnection } from '../config/llm/llm-connection-store.ts';
import { isAnthropicProvider } from '../config/llm/llm-connections.ts';
import { messageOf } from '../utils/message-of.ts';
import { tellFailure } from '../i18n/say.ts';
import { validateAnthropicConnection } from './claude/connection-validation.ts';
import { getDefaultSummarizationModel, getProviderLabel } from '../config/models.ts';
import { getCredentialManager } from '../credentials/manager.ts';
import { getLastApiError } from '../interceptor-common.ts';
import type { ErrorCode } from './errors.ts';

interface DiagnosticsRequest {
  /** "api_key" or "oauth_token" say which credential is looked at. */
  authType: string;
  rawError: string;
  providerType?: string;
  baseUrl?: string;
  /** Where the session's last API error lies. */
  sessionDir?: string;
}

interface CheckResult {
  ok: boolean;
  detail: string;
  failCode?: ErrorCode;
  failTitle?: string;
  failMessage?: string;
}

interface DiagnosticsVerdict {
  code: ErrorCode;
  title: string;
  message: string;
  details: string[];
}

const DEFAULT_BASE_URL = 'https://api.anthropic.com';
const PROBE_MS = 3000;

const resolveBaseUrl = (baseUrl?: string) => baseUrl || process.env.ANTHROPIC_BASE_URL?.trim() || DEFAULT_BASE_URL;
const pass = (detail: string): CheckResult => ({ ok: true, detail: `✓ ${detail}` });
const fail = (detail: string, failCode: ErrorCode, failTitle: string, failMessage: string): CheckResult => ({
  ok: false,
  detail: `✗ ${detail}`,
  failCode,
  failTitle,
  failMessage,
});

export function getProviderLabelFromType(providerType?: string, baseUrl?: string): string {
  if (providerType === 'anthropic') return 'Anthropic';
  if (providerType === 'pi' || providerType === 'pi_compat') return 'Velto Backend';
  return getProviderLabel(resolveBaseUrl(baseUrl));
}

/** Looks for the cause of a failure; a check blames only what it has positively found. */
export async function runErrorDiagnostics(request: DiagnosticsRequest): Promise<DiagnosticsVerdict> {
  const { authType, rawError, providerType, baseUrl, sessionDir } = request;
  const label = getProviderLabelFromType(providerType, baseUrl);
  const isAnthropic = !providerType || isAnthropicProvider(providerType);
  const results = await Promise.all([
    within(1000, checkCapturedApiError(label, sessionDir)),
    ...(isAnthropic ? [within(4000, checkApiAvailability(baseUrl))] : []),
    ...(isAnthropic && authType === 'api_key' ? [within(5000, checkApiKey(label))] : []),
    ...(isAnthropic && authType === 'oauth_token' ? [within(5000, checkOAuthToken(label))] : []),
  ]);
  const raw = rawError.length > 200 ? `${rawError.slice(0, 200)}...` : rawError;
  const details = [...results.map(({ detail }) => detail), `Raw error: ${raw}`];
  const failure = results.find(({ ok }) => !ok);
  if (failure?.failCode && failure.failTitle && failure.failMessage) {
    return { code: failure.failCode, title: failure.failTitle, message: failure.failMessage, details };
  }
  return {
    code: 'service_unavailable',
    title: 'Service Unavailable',
    message: `The ${label} service is experiencing issues. All credentials appear valid. Try again in a moment.`,
    details,
  };
}

async function within(limit: number, check: Promise<CheckResult>): Promise<CheckResult> {
  const timer = new AbortController();
  const late = wait(limit, { ok: true, detail: '? Check: Timeout' }, { signal: timer.signal });
  try {
    return await Promise.race([check, late]);
  } finally {
    late.catch(() => {});
    timer.abort();
  }
}

export async function checkCapturedApiError(label: string, sessionDir?: string): Promise<CheckResult> {
  const error = getLastApiError(sessionDir);
  if (!error) return pass('API error: None captured');
  const { status, message } = error;
  const detail = `API error: ${status} ${message}`;
  if (status === 402) {
    return fail(detail, 'billing_error', 'Payment Required', message || `Your ${label} account has a billing issue.`);
  }
  if (status === 401) {
    const text = message || 'Your API credentials are invalid or expired.';
    return fail(detail, 'invalid_credentials', 'Invalid Credentials', text);
  }
  if (status === 429) {
    const text = 'Too many requests. Please wait a moment before trying again.';
    return fail(detail, 'rate_limited', 'Rate Limited', text);
  }
  if (status < 500) return pass(`API error: ${status} - ${message}`);
  const text = `The ${label} API returned an error (${status}). This is usually temporary.`;
  return fail(detail, 'service_unavailable', `${label} Service Error`, text);
}

export async function checkApiAvailability(baseUrl?: string): Promise<CheckResult> {
  const address = resolveBaseUrl(baseUrl);
  const label = getProviderLabel(address);
  const unreachable = (detail: string) =>
    fail(
      `${label}: ${detail}`,
      'service_unavailable',
      `${label} Unreachable`,
      `Cannot connect to ${label}. Check your internet connection.`,
    );
  try {
    const { status } = await fetch(`${address}/v1/models`, { method: 'HEAD', signal: AbortSignal.timeout(PROBE_MS) });
    if (status < 500) return pass(`${label}: Reachable (${status})`);
    const text = `The ${label} is experiencing issues. Please try again later.`;
    return fail(`${label}: Service error (${status})`, 'service_unavailable', `${label} Service Error`, text);
  } catch (error) {
    if (error instanceof DOMException && error.name === 'TimeoutError') return unreachable('Timeout');
    const message = messageOf(error);
    const isUnreachable = /ECONNREFUSED|ENOTFOUND|fetch failed/.test(message);
    return isUnreachable ? unreachable(`Unreachable (${message})`) : pass(`${label}: Unknown (${message})`);
  }
}

export async function checkApiKey(label = 'Anthropic'): Promise<CheckResult> {
  try {
    const slug = getDefaultLlmConnection();
    const key = slug && (await getCredentialManager().getLlmApiKey(slug));
    if (!key) {
      const text = `Your ${label} API key is missing. Please add it in settings.`;
      return fail('API key: Not found', 'invalid_credentials', 'API Key Missing', text);
    }
    return await validateApiKeyWithAnthropic(key, getLlmConnection(slug)?.baseUrl, label);
  } catch (error) {
    return pass(`API key: Check failed (${messageOf(error)})`);
  }
}

export async function validateApiKeyWithAnthropic(
  apiKey: string,
  baseUrl?: string,
  label = 'Anthropic',
): Promise<CheckResult> {
  const model = getDefaultSummarizationModel();
  const { success, error = 'Unknown error' } = await validateAnthropicConnection({
    model,
    apiKey,
    ...(baseUrl ? { baseUrl } : {}),
  }).catch(tellFailure);
  if (success) return pass('API key: Valid');
  if (/401|authentication|unauthorized/i.test(error)) {
    const text = `Your ${label} API key is invalid or has expired. Please update it in settings.`;
    return fail('API key: Invalid or expired', 'invalid_credentials', 'Invalid API Key', text);
  }
  if (/403|permission|forbidden/i.test(error)) {
    const text = `Your API key does not have permission to access the ${label} API. Check your dashboard.`;
    return fail('API key: Insufficient permissions', 'invalid_credentials', 'API Key Permission Error', text);
  }
  return pass(`API key: Validation skipped (${error.slice(0, 50)})`);
}

export async function checkOAuthToken(label = 'Anthropic'): Promise<CheckResult> {
  try {
    const slug = getDefaultLlmConnection();
    const credential = slug && (await getCredentialManager().getLlmOAuth(slug));
    if (credential && credential.accessToken) return pass('OAuth token: Present');
    const text = `Your ${label} OAuth token is missing. Please re-authenticate.`;
    return fail('OAuth token: Not found', 'invalid_credentials', 'OAuth Token Missing', text);
  } catch (error) {
    return pass(`OAuth token: Check failed (${messageOf(error)})`);
  }
}
