import { EngineText, reasonOf, say } from '../i18n/say.ts';
import { isRecord } from '../utils/is-record.ts';
import { messageOf } from '../utils/message-of.ts';
import { secretFetch } from '../utils/network/secret-fetch.ts';
import { tryParseJson } from '../utils/try-parse-json.ts';
import { limitResponse, LONGEST_RECORD } from '../utils/network/response-text.ts';

const TIMEOUT_MS = 30_000;

/** "Token exchange" or "Token refresh": how a failure's text begins. */
export type TokenAction = 'Token exchange' | 'Token refresh';

export interface TokenAnswer extends Record<string, unknown> {
  access_token: string;
  refresh_token?: string;
  id_token?: string;
  expires_in?: number;
  scope?: string;
}

type TokenBody = { json: Record<string, string> } | { form: Record<string, string> };

/** Asks a provider for tokens. Every way in which that can fail throws a text that a user can act on. */
export async function requestTokens(
  action: TokenAction,
  url: string,
  body: TokenBody,
  headers: Record<string, string> = {},
): Promise<TokenAnswer> {
  const [contentType, text] =
    'json' in body
      ? ['application/json', JSON.stringify(body.json)]
      : ['application/x-www-form-urlencoded', new URLSearchParams(body.form).toString()];
  const response = await send(url, {
    method: 'POST',
    headers: { 'Content-Type': contentType, ...headers, Accept: 'application/json' },
    body: text,
  });
  const answer = await response.text().catch(() => `HTTP ${response.status} ${response.statusText}`);
  if (!response.ok) throw failureOf(response, `${action} failed: ${response.status} - ${refusalMessage(answer)}`);
  const parsed = tryParseJson(answer);
  if (!isRecord(parsed)) throw new Error(`${action} failed: the answer of the sign-in server cannot be read`);
  if (typeof parsed.access_token !== 'string' || !parsed.access_token) {
    throw new Error(`${action} succeeded but no access_token returned`);
  }
  return parsed as TokenAnswer;
}

/** For the user, whose sign-in it was. The failure itself may begin with the same words. */
export function whyNotRenewed(error: unknown): EngineText {
  const { words, said } = reasonOf(error);
  const reason = new EngineText(words.replace(/^Token refresh failed: /, ''), said);
  return say('engine.signIn.notRenewedFor', { reason });
}

/** Nobody has answered, so nothing was refused: a sign-in is as good as it was. */
export class SignInServerUnreachable extends Error {}

/** Gateways answer for a server that is away, and one that is too busy hasn't looked at the request. */
export function failureOf({ status }: Response, text: string): Error {
  const isAway = status === 408 || status === 429 || status > 501;
  return isAway ? new SignInServerUnreachable(text) : new Error(text);
}

/** A request to a sign-in server, with a time limit and a readable failure. */
export async function send(url: string, request: RequestInit): Promise<Response> {
  try {
    const limits = { signal: AbortSignal.timeout(TIMEOUT_MS), isBodySecret: true };
    return limitResponse(await secretFetch(url, { ...limits, ...request }), LONGEST_RECORD);
  } catch (error) {
    throw new SignInServerUnreachable(describeNetworkError(error), { cause: error });
  }
}

/** Node says "fetch failed" for everything and hides the reason one level down. */
export function describeNetworkError(error: unknown): string {
  if (error instanceof Error && error.name === 'TimeoutError') return say('engine.signIn.late').words;
  const cause = error instanceof Error ? (error.cause as NodeJS.ErrnoException | undefined) : undefined;
  const code = cause?.code ?? '';
  if (/CERT|SELF_SIGNED|UNABLE_TO_VERIFY|TLS|SSL/.test(code)) {
    return say('engine.signIn.certificate', { reason: code }).words;
  }
  return say('engine.signIn.unreachable', { reason: code || messageOf(error) }).words;
}

function refusalMessage(answer: string): string {
  const parsed = tryParseJson(answer);
  const message = isRecord(parsed) ? parsed.error_description || parsed.error || answer : answer;
  return typeof message === 'string' ? message : JSON.stringify(message);
}

/** Undefined when the provider gives no lifetime. */
export const expiryOf = (answer: TokenAnswer): number | undefined =>
  answer.expires_in ? Date.now() + answer.expires_in * 1000 : undefined;
