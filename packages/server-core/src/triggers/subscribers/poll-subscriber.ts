/*
 * Fetches a url again and again, and hands on the answer when its digest has changed. The loop in
 * the base class calls connect for one request and then waits for as long as nextDelay says.
 * Digest and cursor live in the instance, so a new one starts without a cursor and hands on the
 * first answer it gets.
 */
import { hash } from 'node:crypto';
import { MIN_POLL_INTERVAL_SECONDS } from '@velto/shared/protocol/automations';
import { parseJsonLine } from '@velto/shared/utils/disk/json-lines';
import { readResponseText } from '@velto/shared/utils/network/response-text';
import { secretFetch } from '@velto/shared/utils/network/secret-fetch';
import { engineError } from '@velto/shared/i18n/say';
import { MAX_EXTERNAL_BODY_BYTES } from '../delivery.ts';
import { requireSuccess, Subscriber } from './subscriber.ts';

const DEFAULT_INTERVAL_SECONDS = 60;
const REQUEST_TIMEOUT_MS = 30_000;

/** Asks at a fixed interval, and hands on each answer that differs from the one before. */
export class PollSubscriber extends Subscriber {
  #digest?: string;
  #cursor?: string;

  protected async connect(url: string, headers: Record<string, string>, signal: AbortSignal): Promise<void> {
    const response = await secretFetch(this.#withCursor(url), {
      headers: { accept: 'application/json', ...headers },
      signal: AbortSignal.any([signal, AbortSignal.timeout(REQUEST_TIMEOUT_MS)]),
    });
    await requireSuccess(response);
    const body = await readResponseText(response, MAX_EXTERNAL_BODY_BYTES);
    if (body.length > MAX_EXTERNAL_BODY_BYTES) throw engineError('engine.trigger.tooLarge');
    const digest = hash('sha256', body);
    if (digest !== this.#digest) {
      // Noted before handing on, and handOn swallows errors, so an answer that can't be handled
      // isn't offered again at the next poll. An answer without a cursor keeps the last one.
      this.#digest = digest;
      this.#cursor = findCursor(body) ?? this.#cursor;
      await this.handOn({ body });
    }
    // The base class counts a failure unless the state is connected when connect returns. Staying
    // connected also keeps the status from switching to connecting at each poll.
    this.attempt = 0;
    this.setState('connected');
  }

  protected nextDelay(): number {
    return Math.max(this.trigger.intervalSeconds ?? DEFAULT_INTERVAL_SECONDS, MIN_POLL_INTERVAL_SECONDS) * 1000;
  }

  #withCursor(url: string): string {
    if (this.#cursor === undefined) return url;
    // With a cursor of 5, a url that has a query gets "&since=5" and one without gets "?since=5".
    return `${url}${url.includes('?') ? '&' : '?'}since=${encodeURIComponent(this.#cursor)}`;
  }
}

function findCursor(body: string): string | undefined {
  const answer = parseJsonLine(body);
  const cursor = answer?.cursor ?? answer?.next;
  // Half a character can't be encoded, and would fail every later poll.
  return typeof cursor === 'string' || typeof cursor === 'number' ? String(cursor).toWellFormed() : undefined;
}
