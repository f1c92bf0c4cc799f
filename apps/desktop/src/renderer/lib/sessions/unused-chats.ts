import type { Session } from '../../../shared/types.ts';
import type { SessionMeta } from '../../atoms/sessions/sessions.ts';

/** A chat that holds nothing is deleted without a question. */
export const holdsNothing = (meta: SessionMeta | undefined, hasDraft: boolean): boolean =>
  meta?.messageCount === 0 && !meta.name && !meta.isProcessing && !hasDraft;

const used = new Set<string>();

/** A chat's first words or files may still be on their way while the user is elsewhere. */
export const noteUsedChat = (sessionId: string): void => void used.add(sessionId);

/**
 * Whether the server is to be asked to delete a chat that was left. It decides, but only one that has noted how the
 * chat began: an older one would delete whatever it is asked to.
 */
export const seemsUnused = ({ id, begunWith, messages, messageCount, isProcessing }: Session): boolean =>
  begunWith !== undefined && messages.length === 0 && !messageCount && !isProcessing && !used.has(id);
