import type { MessagingConfig, MessagingPendingRejectReason } from '@velto/shared/protocol/messaging';
import type { ChatEvent } from '../adapters/contract.ts';
import type { BindingConfig } from '../stores/binding-config.ts';

export type AccessRejectReason = MessagingPendingRejectReason | 'bot-sender' | 'not-paired';

/** Why a sender is refused; nothing when they are let in. */
export type AccessVerdict = AccessRejectReason | undefined;

type Sender = Pick<ChatEvent, 'platform' | 'senderId' | 'senderIsBot'>;

export const isOwner = ({ platform, senderId }: Sender, config: MessagingConfig): boolean =>
  config.platforms[platform]?.owners?.some(({ userId }) => userId === senderId) ?? false;

/** An owner, or somebody who has redeemed a code. */
const isTrusted = (sender: Sender, config: MessagingConfig): boolean =>
  isOwner(sender, config) || (config.platforms[sender.platform]?.pairedSenderIds?.includes(sender.senderId) ?? false);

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
  const isKnown = config.platforms[sender.platform]?.accessMode === 'open' || isTrusted(sender, config);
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

/**
 * For the buttons under what an agent asks. Everybody in a shared channel may write to it, and who has it run something
 * must not be the one who allows that, unless the user has said who may do both.
 */
export function evaluateAnswerAccess(sender: Sender, config: MessagingConfig, binding?: BindingConfig): AccessVerdict {
  const isChosen = binding && binding.accessMode !== 'inherit';
  return isChosen ? evaluateBindingAccess(sender, config, binding) : evaluateSessionAccess(sender, config);
}

/** For commands about the chat's own session: who may not write to it may not stop it or take it away either. */
export function evaluateChatCommandAccess(
  sender: Sender,
  config: MessagingConfig,
  binding?: BindingConfig,
): AccessVerdict {
  const verdict = evaluatePreBindingAccess(sender, config);
  return verdict || !binding || isTrusted(sender, config) ? verdict : evaluateBindingAccess(sender, config, binding);
}
