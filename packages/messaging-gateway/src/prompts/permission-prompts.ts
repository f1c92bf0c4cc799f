/*
 * Puts an agent's permission requests into chats as messages with two buttons, and turns a press
 * into the session's answer. A prompt joins a live set when it is posted, and its message is sent
 * later from the outbox's queue; a press or a sweep takes it out of the set. Membership in that
 * set is the sign that a prompt still counts, so the queued job looks at it before it sends and
 * again afterwards.
 */
import type { PermissionRequest } from '@velto/shared/protocol/sessions';
import { messageOf } from '@velto/shared/utils/message-of';
import type { AdapterCapabilities, ButtonPress } from '../adapters/contract.ts';
import { isSameChat } from '../chat.ts';
import type { GatewayContext } from '../context.ts';
import type { Outbox } from '../outbound/outbox.ts';
import { isJustShown, JUST_SHOWN, type Shown } from './just-shown.ts';
import { formatAnswer, formatPermissionText } from './permission-text.ts';

const MAX_NOTICE_DESCRIPTION = 500;
const NO_BUTTONS_NOTE = "(Open the desktop app to respond — the in-chat buttons couldn't be sent.)";

/** One request in one chat. */
interface Prompt extends Shown {
  requestId: string;
  outbox: Outbox;
  /** Of the message with its buttons, once that is posted. */
  messageId?: string;
}

/** Tool calls that wait for "Allow" or "Deny". */
export class PermissionPrompts {
  readonly #context: GatewayContext;
  readonly #live = new Set<Prompt>();

  constructor(context: GatewayContext) {
    this.#context = context;
  }

  post(outbox: Outbox, request: PermissionRequest): void {
    const { requestId } = request;
    // The engine repeats open requests at the end of every turn.
    if (this.#of(requestId).some((prompt) => prompt.outbox === outbox)) return;
    const prompt: Prompt = { requestId, outbox };
    // Added before the job is queued, so that a repeated request is recognised even while its
    // message still waits.
    this.#live.add(prompt);
    outbox.enqueue((capabilities) => this.#show(prompt, request, capabilities));
  }

  /** Takes the buttons off what was answered elsewhere or is no longer asked. */
  sweep(sessionId: string): void {
    for (const prompt of this.#live) {
      if (prompt.outbox.binding.sessionId === sessionId && !this.#findOpen(prompt)) this.#close(prompt);
    }
  }

  /** Gives the reply; nothing for a press that came too late. */
  answer(press: ButtonPress, requestId: string, allowed: boolean): string | undefined {
    const { sessions, log } = this.#context;
    const prompts = this.#of(requestId);
    const pressed = prompts.find(({ outbox }) => isSameChat(outbox.binding, press));
    // Asks the session afresh, so a request settled in a window is refused even if no sweep has
    // run since.
    const request = pressed && this.#findOpen(pressed);
    if (!request) {
      const fields = { requestId, channelId: press.channelId, senderId: press.senderId };
      log.info('perm press dropped: no live prompt for requestId', { event: 'perm_press_stale', ...fields });
      return undefined;
    }
    // Returns before anything is closed, so the same button works a moment later.
    if (isJustShown(pressed)) return JUST_SHOWN;
    const { sessionId } = pressed.outbox.binding;
    // Another session may wait under the same id.
    for (const prompt of prompts) if (prompt.outbox.binding.sessionId === sessionId) this.#close(prompt);
    // The prompts are closed by now, in all chats of this session, so a second press finds nothing
    // live and cannot answer again.
    const delivered = sessions.respondToPermission(sessionId, requestId, allowed, false);
    const fields = { requestId, sessionId, allowed, delivered };
    log.info('perm response routed to session manager', { event: 'perm_response_routed', ...fields });
    return delivered ? formatAnswer(request, allowed) : undefined;
  }

  async #show(prompt: Prompt, request: PermissionRequest, capabilities: AdapterCapabilities): Promise<void> {
    const { outbox, requestId } = prompt;
    // The request may have been settled while this job was queued; then the chat gets no message.
    if (!this.#live.has(prompt)) return;
    const { platform, config } = outbox.binding;
    const text = formatPermissionText(request, capabilities.maxMessageLength);
    // Only a file's changes are cut to the limit. A long command can still exceed it, and then the
    // chat gets a notice without buttons.
    const fits = text.length <= capabilities.maxMessageLength;
    if (config.approvalChannel !== 'chat' || !capabilities.inlineButtons || !fits) {
      // Cutting at 500 can split a surrogate pair; toWellFormed replaces the leftover half.
      const description = request.description.slice(0, MAX_NOTICE_DESCRIPTION).toWellFormed();
      const approve = platform === 'whatsapp' ? 'Approve it' : 'Approve';
      // The prompt stays live without a messageId, so a repeated request doesn't send this notice
      // again.
      return outbox.send(`⏸ Permission required: ${description}\n${approve} in the desktop app to continue.`);
    }
    // shownAt is set on failure too. Until then each press counts as too early.
    try {
      const sent = await outbox
        .sendButtons(text, [
          { id: `perm:allow:${requestId}`, label: '✅ Allow' },
          { id: `perm:deny:${requestId}`, label: '❌ Deny' },
        ])
        .finally(() => (prompt.shownAt = Date.now()));
      prompt.messageId = sent.messageId;
    } catch (error) {
      this.#context.log.warn('buttons were refused', {
        event: 'perm_buttons_failed',
        requestId,
        error: messageOf(error),
      });
      // The agent waits, and without a word the chat would take it for working.
      if (this.#live.has(prompt)) await outbox.send(`${text}\n\n${NO_BUTTONS_NOTE}`);
    }
    // Closed while its message was under way, when no messageId was known: this second close
    // clears the buttons that have arrived since.
    if (!this.#live.has(prompt)) this.#close(prompt);
  }

  #of(requestId: string): Prompt[] {
    return [...this.#live].filter((prompt) => prompt.requestId === requestId);
  }

  #findOpen({ outbox, requestId }: Prompt): PermissionRequest | undefined {
    const open = this.#context.sessions.getOpenPermissionRequests(outbox.binding.sessionId);
    return open.find((request) => request.requestId === requestId);
  }

  #close(prompt: Prompt): void {
    this.#live.delete(prompt);
    if (prompt.messageId) prompt.outbox.clearButtons(prompt.messageId);
  }
}
