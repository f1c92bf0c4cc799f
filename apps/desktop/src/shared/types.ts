import type { Session as SessionRecord } from '@velto/shared/protocol/sessions';

/** A session as a window holds it: the server's record with what only its screens need. */
export interface Session extends SessionRecord {
  isRegeneratingTitle?: boolean;
}
