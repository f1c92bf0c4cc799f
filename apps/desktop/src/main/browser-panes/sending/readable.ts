/*
 * Renders a request as text for the user's decision: a headline with method and address, then the
 * address's fields and the body as "name: value" lines.
 */
import { addressOf, type Sending } from './sending.ts';

const MAX_LENGTH = 20_000;
const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null;

const readValue = (value: unknown): string =>
  typeof value === 'string' ? value : (JSON.stringify(value, null, 2) ?? '');

const readFields = (fields: object): string =>
  Object.entries(fields)
    .map(([name, value]) => `${name}: ${readValue(value)}`)
    .join('\n');

export const headlineOf = (sending: Sending): string => `${sending.method} ${addressOf(sending)}`;

/** What is sent, for who is to allow it; the fields of the address, too. */
export function readable({ query, body }: Sending): string {
  // An undefined body shows as "[…]", whereas null becomes empty text and is filtered out below.
  const text =
    body === undefined ? '[…]' : isObject(body) && !Array.isArray(body) ? readFields(body) : readValue(body ?? '');
  const whole = [readFields(query), text].filter(Boolean).join('\n');
  // The full length follows a cut: 25,000 characters end in "… (25000)".
  return whole.length > MAX_LENGTH ? `${whole.slice(0, MAX_LENGTH)}… (${whole.length})` : whole;
}
