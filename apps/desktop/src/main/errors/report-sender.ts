/*
 * Turns a type and the text of its frames into an event and posts it in an envelope to the
 * address. `createSender` does the lasting work once: it checks the address and builds the stack
 * parser and the transport, which the returned function then uses for each report.
 */
import {
  createEventEnvelope,
  createStackParser,
  createTransport,
  type Event,
  getEnvelopeEndpointWithUrlEncodedAuth,
  makeDsn,
  uuid4,
} from '@sentry/core';
import { nodeStackLineParser } from '@sentry/core/server';

const TIMEOUT_MS = 10_000;

export type Send = (type: string, frames: string, tags: Event['tags']) => Promise<void>;

/** No client of the library: it would collect more than it is handed. */
export function createSender(address: string, common: Pick<Event, 'release' | 'environment' | 'user'>): Send {
  const dsn = makeDsn(address);
  // `capture` catches this and logs it.
  if (!dsn) throw new Error('The address for error reports is not valid');
  const parseStack = createStackParser(nodeStackLineParser());
  const transport = createTransport({ recordDroppedEvent: () => {} }, async ({ body }) => {
    const request = { method: 'POST', body, signal: AbortSignal.timeout(TIMEOUT_MS) };
    const { status, headers } = await fetch(getEnvelopeEndpointWithUrlEncodedAuth(dsn), request as RequestInit);
    // The transport reads these two headers to learn how long the server wants no more reports,
    // and holds them back until then.
    const limits = { 'x-sentry-rate-limits': headers.get('x-sentry-rate-limits') };
    return { statusCode: status, headers: { ...limits, 'retry-after': headers.get('retry-after') } };
  });
  return async (type, frames, tags) => {
    const exception = { values: [{ type, stacktrace: { frames: parseStack(frames) } }] };
    // The receiver expects seconds, while the clock gives milliseconds.
    const event = { ...common, event_id: uuid4(), timestamp: Date.now() / 1000, platform: 'node', tags, exception };
    await transport.send(createEventEnvelope(event, dsn));
  };
}
