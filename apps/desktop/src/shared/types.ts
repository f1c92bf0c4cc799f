import type { Session as SessionRecord } from '@velto/shared/protocol/sessions';

export interface CurrentStatus {
  message: string;
  statusType?: string;
}

/** A session as a window holds it: the server's record with what only its screens need. */
export interface Session extends SessionRecord {
  /** Shown by the processing indicator in place of its own words. */
  currentStatus?: CurrentStatus;
  isRegeneratingTitle?: boolean;
}
