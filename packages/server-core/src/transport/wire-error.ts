import { isErrorCode } from '@velto/shared/protocol/errors';
import type { WireError } from '@velto/shared/protocol/envelope';
import { messageOf } from '@velto/shared/utils/message-of';
import type { Said } from '@velto/core/said';

/** What the other side is told of a handler's failure: its message, and its code when that is a known one. */
export function toWireError(failure: unknown): WireError {
  const { code, said } = (failure ?? {}) as { code?: unknown; said?: Said };
  return {
    code: isErrorCode(code) ? code : 'HANDLER_ERROR',
    message: messageOf(failure),
    ...(said && { said }),
  };
}

/** The error that a waiting call fails with when the other side answered with one. */
export function fromWireError(wire: WireError): Error {
  return Object.assign(
    new Error(wire.message),
    { code: wire.code },
    wire.data === undefined ? {} : { data: wire.data },
    wire.said && { said: wire.said },
  );
}
