import { MESSAGE_TYPES, type MessageEnvelope } from '@velto/shared/protocol/envelope';
import { cutText } from '@velto/shared/utils/cut-text';
import { isRecord } from '@velto/shared/utils/is-record';
import { base64ToBytes, bytesToBase64 } from './base64.ts';

/** JSON knows no bytes: a byte array travels as a record of this key and its base64 text. */
export const WIRE_TYPE_KEY = '__veltoRpcType';
export const UINT8_WIRE_TYPE = 'u8';
export const WIRE_BASE64_KEY = 'base64';

type Fields = Record<string, unknown>;

export function serializeEnvelope(envelope: MessageEnvelope): string {
  return JSON.stringify(encodeWireValue(envelope));
}

/** Counted only where it could matter: a character has one to three bytes. */
export const isLongerThan = (bytes: number, text: string): boolean =>
  text.length * 3 > bytes && (text.length > bytes || new Blob([text]).size > bytes);

/** Far larger pieces cost several times as much for each character. Base64 needs a length divisible by three. */
const PIECE = 3 * 2 ** 14;
/** Longer texts and byte arrays are not encoded with what is around them. */
const LONG = 512;
/** What is shorter is sent as one piece. */
const SENT_AT_ONCE = 8 * PIECE;
/** No JavaScript text is longer, so no receiver could take the message. */
const MAX_TEXT_LENGTH = 2 ** 29 - 24;

type LongValue = string | Uint8Array;

/** A message as it is sent: a long one comes in pieces, each time that it is asked for them. */
export type WireText = string | Iterable<string>;

/**
 * The same text, in pieces where it is long. What the envelope says is settled at once, so it may change afterwards;
 * only the long texts and byte arrays in it are left to be encoded when their piece is taken.
 */
export function serializeInPieces(value: unknown, maxLength = MAX_TEXT_LENGTH): WireText {
  const longValues: LongValue[] = [];
  const mark = `"${crypto.randomUUID()}:`;
  const standIn = (value: LongValue) => `${mark.slice(1)}${longValues.push(value) - 1}`;
  const text = JSON.stringify(encodeWireValue(value, standIn));
  if (longValues.length === 0 && text.length <= SENT_AT_ONCE) return text;
  const length = longValues.reduce((sum, value) => sum + value.length * (typeof value === 'string' ? 1 : 4 / 3), 0);
  if (text.length + length > maxLength) throw new Error('This is too large to be sent at once');
  const parts = text.split(mark);
  if (text.length + length <= SENT_AT_ONCE) return Array.from(encodePieces(parts, longValues)).join('');
  return { [Symbol.iterator]: () => gather(encodePieces(parts, longValues)) };
}

function* gather(pieces: Iterable<string>): Generator<string> {
  let gathered = '';
  for (const piece of pieces) {
    gathered += piece;
    if (gathered.length < PIECE) continue;
    yield gathered;
    gathered = '';
  }
  if (gathered) yield gathered;
}

function* encodePieces([start = '', ...parts]: string[], longValues: LongValue[]): Generator<string> {
  yield* cut(start);
  for (const part of parts) {
    const end = part.indexOf('"');
    const value = longValues[Number(part.slice(0, end))]!;
    yield* typeof value === 'string' ? encodeText(value) : encodeBytes(value);
    yield* cut(part.slice(end + 1));
  }
}

function* encodeText(text: string): Generator<string> {
  yield '"';
  for (const piece of cut(text)) yield JSON.stringify(piece).slice(1, -1);
  yield '"';
}

function* encodeBytes(bytes: Uint8Array): Generator<string> {
  const [start, end] = JSON.stringify(byteRecord(new Uint8Array())).split('""');
  yield `${start}"`;
  for (let from = 0; from < bytes.length; from += PIECE) yield bytesToBase64(bytes.subarray(from, from + PIECE));
  yield `"${end}`;
}

const cut = (text: string) => cutText(text, PIECE);

/**
 * Encodes one event for many clients: the arguments once, and for each client only what differs, its number and id.
 */
export function eventSerializer(channel: string, args: unknown[], serverId: string): (seq: number) => WireText {
  const event = serializeInPieces({ type: 'event', channel, args, serverId });
  const startOf = (seq: number) => `{"id":"${crypto.randomUUID()}","seq":${seq},`;
  if (typeof event !== 'string') return (seq) => beginWith(startOf(seq), event);
  const shared = event.slice(1);
  return (seq) => startOf(seq) + shared;
}

/** In place of the bracket with which the pieces begin. */
function beginWith(start: string, pieces: Iterable<string>): Iterable<string> {
  return {
    *[Symbol.iterator]() {
      let left = start;
      for (const piece of pieces) {
        yield left ? left + piece.slice(1) : piece;
        left = '';
      }
    },
  };
}

/** Fails with the parser's error for what is no JSON, and with "Invalid envelope shape" for what is no envelope. */
export function deserializeEnvelope(text: string): MessageEnvelope {
  const parsed: unknown = JSON.parse(text);
  // Most messages hold no bytes; looking once through the text spares the walk over every value.
  const value = text.includes(WIRE_TYPE_KEY) ? decodeWireValue(parsed) : parsed;
  if (!validateEnvelopeShape(value)) throw new Error('Invalid envelope shape');
  return value;
}

/**
 * Copies only the lists and records that lead to a byte buffer; a value without one comes back itself. Long values are
 * replaced by their `standIn`, if there is one.
 */
export function encodeWireValue(value: unknown, standIn?: (value: LongValue) => string): unknown {
  if (typeof value === 'string') return standIn && value.length > LONG ? standIn(value) : value;
  if (value === null || typeof value !== 'object') return value;
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) {
    const bytes = ArrayBuffer.isView(value)
      ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
      : new Uint8Array(value);
    return standIn && bytes.length > LONG ? standIn(bytes) : byteRecord(bytes);
  }
  if (Array.isArray(value)) {
    let copy: unknown[] | undefined;
    for (let index = 0; index < value.length; index++) {
      const encoded = encodeWireValue(value[index], standIn);
      if (encoded !== value[index]) (copy ??= value.slice())[index] = encoded;
    }
    return copy ?? value;
  }
  let copy: Fields | undefined;
  for (const key of Object.keys(value)) {
    const field = (value as Fields)[key];
    const encoded = encodeWireValue(field, standIn);
    if (encoded !== field) (copy ??= { ...value })[key] = encoded;
  }
  return copy ?? value;
}

/** Works in place: `value` is freshly parsed JSON, which nobody else holds. */
export function decodeWireValue(value: unknown): unknown {
  if (value === null || typeof value !== 'object') return value;
  if (Array.isArray(value)) {
    for (let index = 0; index < value.length; index++) value[index] = decodeWireValue(value[index]);
    return value;
  }
  const record = value as Fields;
  const base64 = record[WIRE_BASE64_KEY];
  if (record[WIRE_TYPE_KEY] === UINT8_WIRE_TYPE && typeof base64 === 'string') return base64ToBytes(base64);
  for (const key of Object.keys(record)) record[key] = decodeWireValue(record[key]);
  return record;
}

const types: ReadonlySet<unknown> = new Set(MESSAGE_TYPES);

export function validateEnvelopeShape(value: unknown): value is MessageEnvelope {
  if (!isRecord(value)) return false;
  if (typeof value.id !== 'string' || value.id === '' || !types.has(value.type)) return false;
  switch (value.type as MessageEnvelope['type']) {
    case 'handshake_ack':
      return typeof value.clientId === 'string' && value.clientId !== '';
    case 'request':
    case 'event':
      return typeof value.channel === 'string';
    case 'response':
      return value.error === undefined || isWireError(value.error);
    case 'error':
      return isWireError(value.error);
    default:
      return true;
  }
}

function isWireError(value: unknown): boolean {
  return isRecord(value) && value.code !== undefined && value.code !== null && typeof value.message === 'string';
}

function byteRecord(bytes: Uint8Array): Fields {
  return { [WIRE_TYPE_KEY]: UINT8_WIRE_TYPE, [WIRE_BASE64_KEY]: bytesToBase64(bytes) };
}
