import { isErrorCode } from '@velto/shared/protocol/errors';
import type { WireError } from '@velto/shared/protocol/envelope';
import { messageOf } from '@velto/shared/utils/message-of';

/** What the other side is told of a handler's failure: its message, and its code when that is a known one. */
export function toWireError(failure: unknown): WireError {
  const code = (failure as { code?: unknown } | null | undefined)?.code;
  return {
    code: isErrorCode(code) ? code : 'HANDLER_ERROR',
    message: messageOf(failure),
  };
}

/** The error that a waiting call fails with when the other side answered with one. */
export function fromWireError(wire: WireError): Error {
  return Object.assign(
    new Error(wire.message),
    { code: wire.code },
    wire.data === undefined ? {} : { data: wire.data },
  );
}
