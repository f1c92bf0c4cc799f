// The web build uses Node's own fetch, which goes through the user's proxy.
import { Bot, GrammyError, type Api } from 'grammy/web';
import { engineError } from '@velto/shared/i18n/say';
import type { MessagingEndpoints } from '../../endpoints.ts';

const SETUP_TIMEOUT_MS = 10_000;
/** Twice a long poll. The library would wait eight minutes on a connection that died unnoticed. */
const REQUEST_TIMEOUT_SECONDS = 60;

/** The library's types name the signal of a polyfill; what runs takes the real one. */
type LibrarySignal = NonNullable<Parameters<Api['getMe']>[0]>;

export const apiRootOf = (endpoints?: MessagingEndpoints): string => endpoints?.telegram ?? 'https://api.telegram.org';

export const createClient = (token: string, endpoints?: MessagingEndpoints): Bot =>
  new Bot(token, { client: { apiRoot: apiRootOf(endpoints), timeoutSeconds: REQUEST_TIMEOUT_SECONDS } });

/** The Bot API's code for a refusal; nothing when it gave no answer. */
export const refusalCode = (error: unknown): number | undefined =>
  error instanceof GrammyError ? error.error_code : undefined;

/** Cancels a call that takes too long, which the library would otherwise go on repeating. */
export async function inTime<Result>(label: string, call: (signal: LibrarySignal) => Promise<Result>): Promise<Result> {
  const signal = AbortSignal.timeout(SETUP_TIMEOUT_MS);
  try {
    return await call(signal as unknown as LibrarySignal);
  } catch (error) {
    throw signal.aborted ? engineError('engine.messaging.telegramLate', { call: label }) : error;
  }
}
