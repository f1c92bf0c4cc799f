/*
 * Turns an HTTP request into a webhook delivery, and the outcome into a status and a short text.
 * The body is read before the trigger is looked up, and one that is too large or breaks off
 * doesn't reach the delivery code. Refusals from reading and from delivering go through the same
 * table of answers.
 */
import type { IncomingMessage } from 'node:http';
import {
  deliverExternalEvent,
  type DeliveryRefusal,
  type ExternalDeliveryRequest,
  MAX_EXTERNAL_BODY_BYTES,
} from './delivery.ts';

export type HttpAnswer = readonly [status: number, text: string];

/** A stranger must not learn which triggers exist. */
const REFUSALS: Record<DeliveryRefusal, HttpAnswer> = {
  'unknown-trigger': [404, 'not found'],
  'unsigned-trigger': [404, 'not found'],
  'bad-signature': [404, 'not found'],
  'too-large': [413, 'too large'],
  unparseable: [400, 'bad request'],
};

export async function receiveDelivery(
  request: IncomingMessage,
  target: Omit<ExternalDeliveryRequest, 'transport' | 'headers' | 'rawBody'>,
): Promise<HttpAnswer> {
  const rawBody = await readBody(request);
  // A string can only be a refusal here, since a body that was read is a Buffer.
  if (typeof rawBody === 'string') return REFUSALS[rawBody];
  const headers = new Map<string, string>();
  for (const [name, value] of Object.entries(request.headers)) if (typeof value === 'string') headers.set(name, value);
  const outcome = await deliverExternalEvent({ ...target, transport: 'webhook', headers, rawBody });
  return outcome.ok ? [202, outcome.duplicate ? 'duplicate' : 'accepted'] : REFUSALS[outcome.reason];
}

function readBody(request: IncomingMessage): Promise<Buffer | DeliveryRefusal> {
  return new Promise((resolve) => {
    const chunks: Buffer[] = [];
    let size = 0;
    request.on('data', (chunk: Buffer) => {
      size += chunk.length;
      // Only the first resolve counts, so a later "end" can't undo this one. With two chunks of
      // 600000 bytes the second brings the sum to 1200000, over the limit, and isn't kept.
      if (size > MAX_EXTERNAL_BODY_BYTES) resolve('too-large');
      else chunks.push(chunk);
    });
    request.on('end', () => resolve(Buffer.concat(chunks)));
    request.on('error', () => resolve('unparseable'));
  });
}
