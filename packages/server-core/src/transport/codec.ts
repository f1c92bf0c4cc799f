import { MESSAGE_TYPES, type MessageEnvelope } from '@velto/shared/protocol/envelope';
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

/**
 * Encodes one event for many clients: the arguments once, and for each client only what differs, its number and id.
 */
export function eventSerializer(channel: string, args: unknown[], serverId: string): (seq: number) => string {
  const shared = JSON.stringify(encodeWireValue({ type: 'event', channel, args, serverId })).slice(1);
  return (seq) => `{"id":"${crypto.randomUUID()}","seq":${seq},${shared}`;
}

/** Fails with the parser's error for what is no JSON, and with "Invalid envelope shape" for what is no envelope. */
export function deserializeEnvelope(text: string): MessageEnvelope {
  const parsed: unknown = JSON.parse(text);
  // Most messages hold no bytes; looking once through the text spares the walk over every value.
  const value = text.includes(WIRE_TYPE_KEY) ? decodeWireValue(parsed) : parsed;
  if (!validateEnvelopeShape(value)) throw new Error('Invalid envelope shape');
  return value;
}

/** Copies only the lists and records that lead to a byte buffer; a value without one comes back itself. */
export function encodeWireValue(value: unknown): unknown {
  if (value === null || typeof value !== 'object') return value;
  if (ArrayBuffer.isView(value)) {
    return byteRecord(new Uint8Array(value.buffer, value.byteOffset, value.byteLength));
  }
  if (value instanceof ArrayBuffer) return byteRecord(new Uint8Array(value));
  if (Array.isArray(value)) {
    let copy: unknown[] | undefined;
    for (let index = 0; index < value.length; index++) {
      const encoded = encodeWireValue(value[index]);
      if (encoded !== value[index]) (copy ??= value.slice())[index] = encoded;
    }
    return copy ?? value;
  }
  let copy: Fields | undefined;
  for (const key of Object.keys(value)) {
    const field = (value as Fields)[key];
    const encoded = encodeWireValue(field);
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
