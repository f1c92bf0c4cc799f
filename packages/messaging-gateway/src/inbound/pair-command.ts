/*
 * Redeems a pairing code sent in a chat and binds either that chat to a session or the whole group
 * to the workspace. The attempt is counted, the form of the code and the sender's right are
 * checked, and only then is the code spent; what it was issued for decides the last step. Expected
 * failures become reply texts, while a change that could not be saved is thrown on to the caller.
 */
import { messageOf } from '@velto/shared/utils/message-of';
import type { IncomingMessage } from '../adapters/contract.ts';
import { chatOf, isForeignGroup } from '../chat.ts';
import { displayName, findSession, type GatewayContext } from '../context.ts';
import { UnsavedChangeError } from '../stores/unsaved-change.ts';
import { isOwner } from './access.ts';

/**
 * What a code was issued for. The second kind carries no id, since the group is taken from the
 * message that redeems the code.
 */
export type PairingTarget = { kind: 'session'; sessionId: string } | { kind: 'workspace-supergroup' };

/** The pairing codes of one workspace, and what redeeming one sets off. */
export interface PairingConsumer {
  /** Counts the attempt. */
  canConsume(message: IncomingMessage): boolean;
  /** Spends the code, and remembers its sender as somebody whom the user trusts. */
  consume(message: IncomingMessage, code: string): PairingTarget | undefined;
  bindWorkspaceSupergroup(message: IncomingMessage): Promise<{ title: string }>;
}

const USAGE =
  'Usage: /pair <6-digit code>\n\nGenerate a code from the session menu or the Telegram supergroup setup in the Velto app.';

/** Redeems a code and gives the reply. */
export async function runPairCommand(
  context: GatewayContext,
  pairing: PairingConsumer,
  message: IncomingMessage,
  argument: string,
): Promise<string> {
  const { log, config } = context;
  const fields = { ...chatOf(message), senderId: message.senderId };
  // Comes before the form is checked, so a malformed code uses up an attempt too.
  if (!pairing.canConsume(message)) {
    log.warn('pairing consume rate limit hit', { event: 'pairing_consume_rate_limited', ...fields });
    return '⏳ Too many pairing attempts. Try again in a minute.';
  }
  // A code may be typed with gaps: "123 456" becomes "123456". Anything but six digits gets the
  // usage text and spends no code.
  const code = argument.replace(/\s/g, '');
  if (!/^\d{6}$/.test(code)) return USAGE;

  const entry = config.platform(message.platform);
  // Checked before the code is consumed, so a refused sender leaves it usable. Without any owners
  // the check is passed over, or nobody could become the first one in this mode.
  if (entry?.accessMode === 'owner-only' && entry.owners?.length && !isOwner(message, config.get())) {
    log.info('pairing redeem blocked: sender is not an owner', { event: 'pairing_redeem_not_owner', ...fields });
    return 'Only existing bot owners can redeem pairing codes. Ask an owner to add you in the Velto app.';
  }
  // From here on the code is spent, even if the session turns out to be gone or the group is
  // foreign; another try takes a new code.
  const target = pairing.consume(message, code);
  if (!target) return 'Invalid or expired pairing code.';
  log.info('pairing code redeemed', { event: 'pairing_redeemed', ...target, ...fields });
  if (target.kind === 'session') return pairSession(context, message, target.sessionId);
  return pairSupergroup(context, pairing, message);
}

function pairSession(context: GatewayContext, message: IncomingMessage, sessionId: string): string {
  const session = findSession(context, sessionId);
  if (!session) return 'Session no longer exists.';
  // Has to come before the bind, so that a refused group is left without a binding.
  if (isForeignGroup(message, context.config.get())) {
    return 'Pair this group as the Telegram supergroup in the Velto app first, then use a new code.';
  }
  context.bindings.bind(context.workspaceId, sessionId, message, message.senderName);
  // Only undefined means that there is no topic; a thread id of 0 would still be shown.
  const topicHint = message.threadId === undefined ? '' : ` (topic #${message.threadId})`;
  return `✅ Paired with "${displayName(session)}"${topicHint}. You can start chatting now.`;
}

async function pairSupergroup({ log }: GatewayContext, pairing: PairingConsumer, message: IncomingMessage) {
  try {
    const { title } = await pairing.bindWorkspaceSupergroup(message);
    return `✅ Supergroup *${title}* paired. Sessions can now be bound to topics in this group.`;
  } catch (failure) {
    // Passed on so that the command handler can explain it. Other failures are logged and told in
    // the chat.
    if (failure instanceof UnsavedChangeError) throw failure;
    const error = messageOf(failure);
    const event = 'workspace_supergroup_bind_failed';
    log.error('workspace supergroup bind failed', { event, ...chatOf(message), error });
    return `❌ Couldn't pair this supergroup: ${error}`;
  }
}
