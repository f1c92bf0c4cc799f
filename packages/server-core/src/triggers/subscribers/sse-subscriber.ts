import { secretFetch } from '@velto/shared/utils/network/secret-fetch';
import { createParser } from 'eventsource-parser';
import { engineError } from '@velto/shared/i18n/say';
import { sessionLogger } from '../../sessions/runtime-hooks.ts';
import { MAX_EXTERNAL_BODY_BYTES } from '../delivery.ts';
import { LastingSubscriber } from './lasting-subscriber.ts';
import { requireSuccess, type SubscriptionFrame } from './subscriber.ts';

const EMPTY_LINE = /\n\n|\r\r|\n\r/;

/** Holds a stream of server-sent events, and goes on after the last one that it saw. */
export class SseSubscriber extends LastingSubscriber {
  #lastEventId?: string;

  protected async connect(url: string, given: Record<string, string>, signal: AbortSignal): Promise<void> {
    const headers = new Headers({ accept: 'text/event-stream', ...given });
    // Headers take one byte for each character.
    if (this.#lastEventId) headers.set('last-event-id', Buffer.from(this.#lastEventId).toString('latin1'));
    const response = await secretFetch(url, { headers, signal });
    await requireSuccess(response);
    if (!response.body) throw engineError('engine.trigger.answered', { status: response.status });
    this.markConnected();
    const frames: SubscriptionFrame[] = [];
    const feed = this.#createReader((frame) => frames.push(frame));
    for await (const text of response.body.pipeThrough(new TextDecoderStream())) {
      feed(text);
      for (const frame of frames.splice(0)) await this.handOn(frame);
    }
    this.setState('reconnect_required');
  }

  #createReader(onFrame: (frame: SubscriptionFrame) => void): (text: string) => void {
    const create = () =>
      createParser({
        maxBufferSize: MAX_EXTERNAL_BODY_BYTES,
        onId: (id) => (this.#lastEventId = id || this.#lastEventId),
        onEvent: ({ data, id }) => onFrame({ body: data, deliveryId: id || undefined }),
        onError: ({ type }) => {
          if (type !== 'max-buffer-size-exceeded') return;
          sessionLogger().warn('An SSE stream sent an oversized event; dropping it', this.trigger.id);
          // After this error a parser takes nothing more.
          parser = create();
          isDropping = true;
        },
      });
    let parser = create();
    // The rest of a dropped event must not be read as one of its own: it can hold any text.
    let isDropping = false;
    let tail = '';
    return (text) => {
      const seen = tail + text;
      tail = seen.slice(-2);
      if (!isDropping) return parser.feed(text);
      const end = seen.search(EMPTY_LINE);
      isDropping = end < 0;
      if (!isDropping) parser.feed(seen.slice(end));
    };
  }
}
