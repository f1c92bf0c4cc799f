/*
 * Deals with a chat message that access control has turned down. The steps narrow: each refusal is
 * logged, those of people are also recorded, and a reply goes out only if the sender has had none
 * within the cooldown. A reply that fails is logged and swallowed, so it doesn't fail the caller.
 */
import { messageOf } from '@velto/shared/utils/message-of';
import type { ChatAdapter, ChatEvent } from '../adapters/contract.ts';
import { chatOf, reply } from '../chat.ts';
import type { GatewayContext } from '../context.ts';
import type { ChannelBinding } from '../stores/binding-store.ts';
import type { AccessRejectReason } from './access.ts';

export const REJECT_REPLY_COOLDOWN_MS = 10 * 60_000;

const REJECTION_REPLIES = {
  'not-owner': 'This bot is private. Ask the owner to invite you in the Velto app.',
  'not-on-binding-allowlist': "You're not on the allow-list for this conversation. Ask the owner to add you.",
  'not-paired':
    'Only people who have paired may do this. Get a code from a session’s menu in the Velto app, then send /pair <code>.',
};

/** What a refusal does: it is logged, kept for the user to decide on, and answered now and then. */
export class Rejections {
  readonly #context: GatewayContext;
  readonly #repliedAt = new Map<string, number>();

  constructor(context: GatewayContext) {
    this.#context = context;
  }

  async execute(
    adapter: ChatAdapter,
    sender: ChatEvent,
    reason: AccessRejectReason,
    binding?: ChannelBinding,
  ): Promise<void> {
    const { log, pending } = this.#context;
    const { senderId, senderName, senderUsername } = sender;
    const place = { ...chatOf(sender), bindingId: binding?.id, sessionId: binding?.sessionId };
    log.info('access-control rejected stimulus', { event: 'access_rejected', reason, ...place, senderId });
    // Two bots would answer each other for ever.
    if (reason === 'bot-sender') return;

    // Recorded before the cooldown is checked, so refusals that get no reply are kept too. Here
    // 'not-paired' becomes 'not-owner', while the log and the reply keep the real reason.
    pending.recordRejection({
      ...place,
      userId: senderId,
      displayName: senderName,
      username: senderUsername,
      reason: reason === 'not-paired' ? 'not-owner' : reason,
    });
    // The key holds neither chat nor reason: someone refused in two chats within ten minutes is
    // answered only in the first.
    if (!this.#startCooldown(`${sender.platform}:${senderId}`)) return;
    await reply(adapter, sender, REJECTION_REPLIES[reason]).catch((error: unknown) => {
      const fields = { event: 'reject_reply_failed', ...place, error: messageOf(error) };
      log.warn('failed to send rejection reply (non-fatal)', fields);
    });
  }

  /**
   * Starts the cooldown before the reply is sent, so a failed reply uses it up as well. Refusals
   * in between don't prolong it: answered at 0:00 and refused at 9:00, a sender is answered again
   * from 10:00 on.
   */
  #startCooldown(key: string): boolean {
    const now = Date.now();
    // With the expired entries of all senders gone, a key that is still there means a running
    // cooldown, and the map can't grow for ever.
    for (const [other, time] of this.#repliedAt) {
      if (now - time >= REJECT_REPLY_COOLDOWN_MS) this.#repliedAt.delete(other);
    }
    if (this.#repliedAt.has(key)) return false;
    this.#repliedAt.set(key, now);
    return true;
  }
}
