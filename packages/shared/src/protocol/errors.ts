/** The codes that survive a throw in a handler; any other code reaches the caller as "HANDLER_ERROR". */
export const KNOWN_ERROR_CODES = [
  'HANDLER_ERROR',
  'CHANNEL_NOT_FOUND',
  'AUTH_FAILED',
  'PROTOCOL_VERSION_UNSUPPORTED',
  'SESSION_NOT_IDLE',
  'SESSION_ID_CONFLICT',
  'ARTIFACT_NOT_PORTABLE',
  'TRANSFER_TOO_LARGE',
  'TRANSFER_TIMEOUT',
  'TRANSFER_VERIFICATION_FAILED',
  'REQUEST_TIMEOUT',
  'CAPABILITY_UNAVAILABLE',
  'URL_BLOCKED',
  'CLIENT_DISCONNECTED',
  'CLIENT_REQUEST_TIMEOUT',
  'BROWSER_NO_CAPABLE_CLIENT',
  'BROWSER_INSTANCE_NOT_OWNED',
  'BROWSER_REMOTE_UPLOAD_NOT_SUPPORTED',
  'BROWSER_REMOTE_EVALUATE_BLOCKED',
] as const;
/**
 * Derived from the list, so a code added there joins both this type and the run-time check.
 */
export type ErrorCode = (typeof KNOWN_ERROR_CODES)[number];

/**
 * Held as a set of unknown, so that `has` accepts a value of any type without a cast.
 */
const known: ReadonlySet<unknown> = new Set(KNOWN_ERROR_CODES);

/**
 * The match is exact: "AUTH_FAILED" passes, while "auth_failed", 404 and undefined answer false
 * without a throw.
 */
export function isErrorCode(value: unknown): value is ErrorCode {
  return known.has(value);
}

export class CodedError extends Error {
  override readonly name = 'CodedError';
  readonly code: ErrorCode;

  constructor(code: ErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
