import { tellsOfClearing } from '@velto/shared/sessions/command-notices';
import type { SessionFields, StoredMessage } from '@velto/shared/sessions/types';
import type { Anchor } from '../records/anchors.ts';

interface ForkSource {
  /** What the new session shows. */
  messages: readonly StoredMessage[];
  anchors: ReadonlyMap<string, Anchor>;
  /** The backend's conversation, when it holds nothing beyond `messages`. */
  wholeConversationId?: string;
  sdkCwd?: string;
}

export type ForkFields = Pick<
  SessionFields,
  'branchFromSdkSessionId' | 'branchFromSdkTurnId' | 'branchFromSdkCwd' | 'branchSeedFromMessageId'
>;

const firstSpoken = (messages: readonly StoredMessage[]) =>
  messages.find(({ type, isIntermediate }) => (type === 'user' || type === 'assistant') && !isIntermediate)?.id;

/**
 * How an agent comes to know exactly these messages: its backend forks at the last reply that has an anchor, and it is
 * told the rest as a seed. Forked without an anchor, it would know all that came later too.
 */
export function planFork({ messages, anchors, wholeConversationId, sdkCwd }: ForkSource): ForkFields {
  const cleared = messages.findLastIndex(tellsOfClearing);
  const known = messages.slice(cleared + 1);
  const index = known.findLastIndex(({ id }) => anchors.has(id));
  const anchored = known[index];
  const anchor = anchored && anchors.get(anchored.id);
  if (anchor) {
    return {
      branchFromSdkSessionId: anchor.sdkSessionId,
      branchFromSdkTurnId: anchor.turnId,
      branchFromSdkCwd: sdkCwd,
      branchSeedFromMessageId: firstSpoken(known.slice(index + 1)),
    };
  }
  if (wholeConversationId && known.length) {
    return { branchFromSdkSessionId: wholeConversationId, branchFromSdkCwd: sdkCwd };
  }
  return { branchSeedFromMessageId: firstSpoken(known) };
}
