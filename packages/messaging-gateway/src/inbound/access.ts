import type { MessagingConfig, MessagingPendingRejectReason } from '@velto/shared/protocol/messaging';
import type { ChatEvent } from '../adapters/contract.ts';
import type { BindingConfig } from '../stores/binding-config.ts';

export type AccessRejectReason = MessagingPendingRejectReason | 'bot-sender' | 'not-paired';

/** Why a sender is refused; nothing when they are let in. */
export type AccessVerdict = AccessRejectReason | undefined;

type Sender = Pick<ChatEvent, 'platform' | 'senderId' | 'senderIsBot'>;

export const isOwner = ({ platform, senderId }: Sender, config: MessagingConfig): boolean =>
  config.platforms[platform]?.owners?.some(({ userId }) => userId === senderId) ?? false;

/** For commands, and for everything in a chat without a binding. */
export function evaluatePreBindingAccess(sender: Sender, config: MessagingConfig): AccessVerdict {
  if (sender.senderIsBot) return 'bot-sender';
  const isPrivate = config.platforms[sender.platform]?.accessMode === 'owner-only';
  return isPrivate && !isOwner(sender, config) ? 'not-owner' : undefined;
}

/**
 * For whatever reaches a session that the chat is not bound to. Being able to write to the bot is not enough for that,
 * unless the user has opened it to everybody themselves.
 */
export function evaluateSessionAccess(sender: Sender, config: MessagingConfig): AccessVerdict {
  const entry = config.platforms[sender.platform];
  const isKnown =
    entry?.accessMode === 'open' || isOwner(sender, config) || entry?.pairedSenderIds?.includes(sender.senderId);
  return evaluatePreBindingAccess(sender, config) ?? (isKnown ? undefined : 'not-paired');
}

export function evaluateBindingAccess(
  sender: Sender,
  config: MessagingConfig,
  { accessMode, allowedSenderIds }: Pick<BindingConfig, 'accessMode' | 'allowedSenderIds'>,
): AccessVerdict {
  if (sender.senderIsBot) return 'bot-sender';
  if (accessMode === 'inherit') return evaluatePreBindingAccess(sender, config);
  return accessMode === 'open' || allowedSenderIds.includes(sender.senderId) ? undefined : 'not-on-binding-allowlist';
}
