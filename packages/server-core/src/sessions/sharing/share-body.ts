import type { StoredMessage } from '@velto/core/index';
import type { ShareOptions } from '@velto/shared/protocol/sessions';
import { pickSessionFields, type ShareMode, type StoredSession } from '@velto/shared/sessions/types';
import { encryptShare, type ShareEnvelope } from './encrypt-share.ts';
import { collectSharedFiles, type SharedFile } from './shared-files.ts';

export interface SharePayloadV1 {
  v: 1;
  mode: ShareMode;
  session: StoredSession;
  air?: Record<string, unknown>;
  files?: Record<string, SharedFile>;
  filesOmitted?: string[];
}

/** A whole `SharePayloadV1` behind a PIN. */
export interface StoredShareBlob {
  protected: true;
  envelope: ShareEnvelope;
}

/** The plain session is what older viewers read. */
export type ShareBody = StoredSession | SharePayloadV1 | StoredShareBlob;

export async function buildShareBody(
  stored: StoredSession,
  { mode = 'full', messageIds = [], pin, air }: ShareOptions,
  allowedFolders: readonly string[] = [],
): Promise<ShareBody> {
  const isWhole = mode === 'full' && !messageIds.length;
  const session = isWhole ? stored : selection(stored, messageIds);
  const { files, omitted } = await collectSharedFiles(session.messages.filter(isDrawn), [air?.cover], allowedFolders);
  const extras = {
    ...(air && { air }),
    ...(Object.keys(files).length > 0 && { files }),
    ...(omitted.length > 0 && { filesOmitted: omitted }),
  };
  if (isWhole && !pin && !Object.keys(extras).length) return stored;
  const payload: SharePayloadV1 = { v: 1, mode, session, ...extras };
  return pin ? { protected: true, envelope: await encryptShare(payload, pin) } : payload;
}

/**
 * Only there is a preview to be seen. A web page or somebody in a chat platform may have written one elsewhere, naming
 * a file that nobody means to share.
 */
const isDrawn = ({ type }: StoredMessage): boolean => type === 'assistant' || type === 'plan';

/** Without the header fields that quote other messages. */
function selection(stored: StoredSession, messageIds: readonly string[]): StoredSession {
  const chosen = new Set(messageIds);
  const messages = stored.messages.filter(({ id }) => chosen.has(id));
  if (!messages.length) throw new Error('Nothing to share');
  const { transferredSessionSummary: _summary, pendingPlanExecution: _plan, ...fields } = pickSessionFields(stored);
  return { ...fields, messages, tokenUsage: stored.tokenUsage };
}
