/*
 * Decides whether a connecting client is let in, by its protocol version, the origin of its page
 * and its credentials. The checks don't depend on each other: each gives undefined for a pass, or
 * a refusal with an error code, a message and the code and reason for closing. Nothing is sent or
 * closed here.
 */
import { CLOSE_CODES, PROTOCOL_VERSION, type MessageEnvelope } from '@velto/shared/protocol/envelope';
import type { ErrorCode } from '@velto/shared/protocol/errors';

export interface AdmissionOptions {
  /** Whether a handshake must prove credentials; true unless set. */
  requireAuth?: boolean;
  validateToken?: (token: string) => Promise<boolean>;
  /** Judges the Cookie header of the upgrade request, where a handshake's token did not pass. */
  validateSessionCookie?: (cookieHeader: string) => Promise<boolean>;
  /** Which web pages may present a token; all unless set. A client that is no browser names no origin. */
  admitsOrigin?: (origin: string) => boolean;
}

export interface Refusal {
  code: ErrorCode;
  message: string;
  close: { code: number; reason: string };
}

export function checkVersion(theirs: unknown): Refusal | undefined {
  const refuse = (message: string): Refusal => ({
    code: 'PROTOCOL_VERSION_UNSUPPORTED',
    message,
    close: CLOSE_CODES.unsupportedVersion,
  });
  if (typeof theirs !== 'string' || theirs === '') {
    return refuse(`Missing protocolVersion. Server protocol ${PROTOCOL_VERSION}`);
  }
  // Only the major number counts, so 3.1 and 3.9 go together while 3.9 and 4.0 do not. The first
  // test is needed because two unreadable versions would otherwise be equal.
  if (major(theirs) === undefined || major(theirs) !== major(PROTOCOL_VERSION)) {
    return refuse(`Server protocol ${PROTOCOL_VERSION}, client ${theirs}`);
  }
  return undefined;
}

export function checkOrigin(origin: string | undefined, { admitsOrigin }: AdmissionOptions): Refusal | undefined {
  if (origin === undefined || !admitsOrigin || admitsOrigin(origin)) return undefined;
  return { code: 'AUTH_FAILED', message: 'This page may not connect', close: CLOSE_CODES.authFailed };
}

export async function checkCredentials(
  handshake: MessageEnvelope,
  cookie: string | undefined,
  options: AdmissionOptions,
): Promise<Refusal | undefined> {
  if (options.requireAuth === false) return undefined;
  const token = typeof handshake.token === 'string' ? handshake.token : '';
  // Without a validator the result is undefined, so the token does not pass and the cookie is
  // tried next.
  if (token && (await options.validateToken?.(token))) return undefined;
  if (cookie && (await options.validateSessionCookie?.(cookie))) return undefined;
  return { code: 'AUTH_FAILED', message: token ? 'Invalid token' : 'Token required', close: CLOSE_CODES.authFailed };
}

function major(version: string): number | undefined {
  // Reads the digits before the first dot: "12.4" gives 12 and "3-beta.1" gives 3, while "v3"
  // gives undefined.
  const digits = /^\s*(\d+)/.exec(version.split('.', 1)[0]!)?.[1];
  return digits === undefined ? undefined : Number(digits);
}
