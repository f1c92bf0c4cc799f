/*
 * Sorts connection failures into a few kinds, by an error code or a WebSocket close code, and
 * carries the result in an error that can be turned into plain state. A kind given by the caller
 * takes precedence over the one read from the code.
 */
import type { TransportConnectionError, TransportConnectionErrorKind as Kind } from '@velto/shared/protocol/connection';

const KIND_OF_CODE: Readonly<Record<string, Kind>> = {
  AUTH_FAILED: 'auth',
  PROTOCOL_VERSION_UNSUPPORTED: 'protocol',
  HANDSHAKE_TIMEOUT: 'timeout',
  REQUEST_TIMEOUT: 'timeout',
  CLIENT_REQUEST_TIMEOUT: 'timeout',
  WS_ERROR: 'network',
  CHANNEL_NOT_FOUND: 'server',
  HANDLER_ERROR: 'server',
};

const KIND_OF_CLOSE: Readonly<Record<number, Kind>> = {
  4005: 'auth',
  4004: 'protocol',
  4001: 'timeout',
  1006: 'network',
  1001: 'network',
};

const CLOSE_PREFIX = 'WS_CLOSE_';

export function classifyErrorKindFromCode(code: unknown): Kind {
  const text = typeof code === 'string' ? code.toUpperCase() : '';
  // "WS_CLOSE_4004" is looked up as 4004 and gives "protocol"; "WS_CLOSE_abc" becomes NaN, which
  // has no entry, and gives "unknown".
  if (text.startsWith(CLOSE_PREFIX)) return classifyErrorKindFromCloseCode(Number(text.slice(CLOSE_PREFIX.length)));
  return Object.hasOwn(KIND_OF_CODE, text) ? KIND_OF_CODE[text]! : 'unknown';
}

export function classifyErrorKindFromCloseCode(code: number | undefined): Kind {
  // A missing code counts as 0, which has no entry either.
  return KIND_OF_CLOSE[code ?? 0] ?? 'unknown';
}

/** Why a connection could not be made or was lost. */
export class ConnectionError extends Error {
  override readonly name = 'ConnectionError';
  readonly kind: Kind;
  readonly code: string | undefined;

  constructor(message: string, code?: unknown, kind: Kind = classifyErrorKindFromCode(code)) {
    super(message);
    this.kind = kind;
    this.code = code === undefined ? undefined : String(code);
  }

  /** As the published connection state holds it. */
  toState(): TransportConnectionError {
    const { kind, message, code } = this;
    // Without a code the key is left out, not set to undefined.
    return code === undefined ? { kind, message } : { kind, message, code };
  }
}
