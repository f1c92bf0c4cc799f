/*
 * Sends a webhook action over HTTP and turns every outcome into a `WebhookResult`.
 * `executeWebhookRequest` makes one attempt: it fills in the variables, checks the address, builds
 * the request and waits for the answer within a time limit. `executeWithRetry` repeats that while
 * the failure looks temporary, and relies on getting a result rather than an exception.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { type EngineText, say, tell } from '../../i18n/say.ts';
import type { WebhookResult } from '../../protocol/automations.ts';
import { isRecord } from '../../utils/is-record.ts';
import { describeFetchFailure, readResponseText } from '../../utils/network/response-text.ts';
import { secretFetch } from '../../utils/network/secret-fetch.ts';
import type { WebhookAction } from '../action-schema.ts';
import { DEFAULT_WEBHOOK_METHOD } from '../constants.ts';
import { redactUrl } from '../history/entries.ts';
import { hideWebhookSecrets, toEnvValue, webhookSecrets, type Variables } from '../matching/variables.ts';
import { expandWebhookAction } from './expand.ts';

const DEFAULT_TIMEOUT_MS = 30_000;
const MAX_RESPONSE_SIZE = 4096;

/**
 * For `raw` no type is set here; the headers of the action may name one.
 */
const CONTENT_TYPES = { json: 'application/json', form: 'application/x-www-form-urlencoded', raw: undefined };

export interface WebhookRequestOptions {
  /** Without them nothing is expanded. */
  env?: Variables;
  /**
   * Holds for one attempt, not for all retries together, as each attempt starts its own timer.
   */
  timeoutMs?: number;
  retry?: {
    /** How many requests may follow the first. */
    maxAttempts: number;
    initialDelayMs?: number;
    maxDelayMs?: number;
    /** Ends the retries; the last result stands then. */
    signal?: AbortSignal;
  };
}

/**
 * A status code of 0 means that no HTTP answer came. `isTransientFailure` counts it as temporary.
 */
export const unanswered = (url: string, error: string | EngineText, durationMs = 0): WebhookResult => ({
  type: 'webhook',
  url,
  statusCode: 0,
  success: false,
  durationMs,
  ...tell({ error }),
});

/** Never fails: every problem is a result. */
export async function executeWebhookRequest(
  template: WebhookAction,
  { env, timeoutMs = DEFAULT_TIMEOUT_MS }: WebhookRequestOptions = {},
): Promise<WebhookResult> {
  // Comes before the address check, because a template such as "$VELTO_WH_HOOK" is no address
  // until it is filled in.
  const action = env ? expandWebhookAction(template, env) : template;
  const { url } = action;
  const problem = findUrlProblem(url);
  if (problem) return unanswered(hideWebhookSecrets(url), problem);
  const start = Date.now();
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    const response = await secretFetch(url, { ...buildRequest(action), isBodySecret: holdsSecret(action), signal });
    // If the body cannot be read, the status still decides about success, and only `responseBody`
    // is missing.
    const text = await readResponseText(response, MAX_RESPONSE_SIZE).catch(() => undefined);
    return {
      type: 'webhook',
      url,
      statusCode: response.status,
      success: response.ok,
      error: response.ok ? undefined : `HTTP ${response.status} ${response.statusText}`,
      durationMs: Date.now() - start,
      responseBody: action.captureResponse && text !== undefined ? truncate(text) : undefined,
    };
  } catch (error) {
    // Some failures quote the address, keys and all.
    const failure = signal.aborted
      ? say('engine.webhook.late', { limit: timeoutMs })
      : describeFetchFailure(error).replaceAll(url, redactUrl(url));
    return unanswered(url, failure, Date.now() - start);
  }
}

const truncate = (text: string) =>
  text.length > MAX_RESPONSE_SIZE ? `${text.slice(0, MAX_RESPONSE_SIZE)}...(truncated)` : text;

function findUrlProblem(url: string): EngineText | undefined {
  const scheme = URL.parse(url)?.protocol;
  // Keys are hidden before the text is cut to 50 characters; cut first, half a key would no longer
  // be recognised and would be shown.
  if (!scheme) return say('engine.webhook.url', { url: hideWebhookSecrets(url).slice(0, 50) });
  return /^https?:$/.test(scheme) ? undefined : say('engine.webhook.scheme', { scheme });
}

function buildRequest(action: WebhookAction): RequestInit {
  const { method = DEFAULT_WEBHOOK_METHOD, auth, body, bodyFormat = 'json' } = action;
  const headers = new Headers();
  if (auth?.type === 'basic') {
    const login = Buffer.from(`${auth.username}:${auth.password}`).toString('base64');
    // `Buffer.from` takes the text as UTF-8, and Base64 leaves only ASCII, so names and passwords
    // in any script fit the header.
    headers.set('Authorization', `Basic ${login}`);
  }
  if (auth?.type === 'bearer') headers.set('Authorization', `Bearer ${auth.token}`);
  // Headers take one byte for each character, and refuse the name of a Russian chat.
  for (const [name, value] of Object.entries(action.headers ?? {})) {
    // Each UTF-8 byte becomes one character: "é" is sent as the two bytes C3 A9. Being set after
    // the login, an `Authorization` header of the action replaces the one made from `auth`.
    headers.set(name, Buffer.from(value).toString('latin1'));
  }
  // `fetch` throws when a GET request has a body, so a configured one is left out.
  if (method === 'GET' || body === undefined) return { method, headers };
  const contentType = CONTENT_TYPES[bodyFormat];
  // A type that the action names itself takes precedence.
  if (contentType && !headers.has('Content-Type')) headers.set('Content-Type', contentType);
  const text = bodyFormat === 'form' && isRecord(body) ? encodeForm(body) : toEnvValue(body);
  return { method, headers, body: text };
}

/** Many services take their key as a field. */
function holdsSecret({ body }: WebhookAction): boolean {
  const text = JSON.stringify(body) ?? '';
  // The key is compared as it looks inside JSON, without the outer quotation marks: `a "key"` is
  // searched for as `a \"key\"`. Empty values are skipped, since every text includes the empty
  // string.
  return Object.values(webhookSecrets()).some((secret) => secret && text.includes(JSON.stringify(secret).slice(1, -1)));
}

function encodeForm(fields: Record<string, unknown>): string {
  const form = new URLSearchParams();
  // Null is passed on as empty text, so the field is still part of the form.
  for (const [name, value] of Object.entries(fields)) form.append(name, toEnvValue(value ?? ''));
  return form.toString();
}

/**
 * Status 0 and anything from 500 up may go differently next time. A 404 or another code from 400
 * to 499 is final.
 */
export const isTransientFailure = ({ success, statusCode }: WebhookResult): boolean =>
  !success && (statusCode < 400 || statusCode >= 500);

export async function executeWithRetry(
  action: WebhookAction,
  options: WebhookRequestOptions = {},
): Promise<WebhookResult> {
  // `maxAttempts` counts the retries alone: 2 allows three requests, and the default of 0 means a
  // single one without any waiting.
  const { maxAttempts = 0, initialDelayMs = 1000, maxDelayMs = 10_000, signal } = options.retry ?? {};
  const start = Date.now();
  for (let attempts = 1; ; attempts++) {
    // The later fields win, so `durationMs` becomes the time since the first attempt began, waits
    // included.
    const result = { ...(await executeWebhookRequest(action, options)), attempts, durationMs: Date.now() - start };
    if (!isTransientFailure(result) || attempts > maxAttempts) return result;
    // Doubles with each attempt up to the cap: by default 1000, 2000, 4000, 8000 and then 10000
    // ms.
    const delay = Math.min(initialDelayMs * 2 ** (attempts - 1), maxDelayMs);
    // The random factor between 0.9 and 1.1 spreads out requests that failed together, and may
    // exceed the cap by a tenth. An abort rejects the wait, which becomes `false` and ends the
    // loop; a request already under way is not interrupted by this signal.
    const goesOn = await wait(delay * (0.9 + Math.random() * 0.2), true, { signal }).catch(() => false);
    if (!goesOn) return result;
  }
}
