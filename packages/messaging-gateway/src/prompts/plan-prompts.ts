import { randomBytes } from 'node:crypto';
import type { Message } from '@velto/core/index';
import { messageOf } from '@velto/shared/utils/message-of';
import type { AdapterCapabilities, ButtonPress } from '../adapters/contract.ts';
import { isSameChat } from '../chat.ts';
import { findSession, type GatewayContext } from '../context.ts';
import type { Outbox } from '../outbound/outbox.ts';
import { RecentMap } from '../recent-map.ts';
import { deliver } from '../sessions.ts';
import { inFullView } from './full-view.ts';
import { isJustShown, JUST_SHOWN, type Shown } from './just-shown.ts';

const PLAN_TTL_MS = 24 * 60 * 60_000;
export const COMPACT_ACCEPT_TTL_MS = 15 * 60_000;
export const PLAN_INLINE_LIMIT = 1800;
const PREVIEW_LINES = 15;

const SWITCHES_MODE = '\n\nAccepting it switches this chat to Execute: the agent then works without asking.';
const EXPIRED = '⚠️ This plan has expired. Retry from the desktop app.';

/** One plan in one chat. */
interface Prompt extends Shown {
  sessionId: string;
  planPath: string;
  outbox: Outbox;
  createdAt: number;
  messageId?: string;
}

function planBody(content: string): string {
  if (!content) return 'Open the desktop app to see the plan, or use the buttons below to accept.';
  if (content.length <= PLAN_INLINE_LIMIT) return content;
  const preview = content.slice(0, PLAN_INLINE_LIMIT).toWellFormed().split('\n', PREVIEW_LINES).join('\n');
  return `${preview}\n\n…full plan attached below.`;
}

/** Plans that wait to be accepted. A button carries a short token, since platforms allow its id few bytes. */
export class PlanPrompts {
  readonly #context: GatewayContext;
  readonly #byToken = new Map<string, Prompt>();
  /** Plans whose button was pressed. A second tap must not read as if the plan had to be accepted once more. */
  readonly #accepted = new RecentMap<true>();
  /** By session: accepted, and waiting for the conversation to be compacted. */
  readonly #compacting = new Map<string, Prompt>();

  constructor(context: GatewayContext) {
    this.#context = context;
  }

  post(outbox: Outbox, { content, planPath = '' }: Message): void {
    this.#revoke((earlier) => earlier.outbox === outbox);
    const token = randomBytes(6).toString('base64url');
    const prompt: Prompt = { sessionId: outbox.binding.sessionId, planPath, outbox, createdAt: Date.now() };
    this.#byToken.set(token, prompt);
    outbox.enqueue((capabilities) => this.#show(prompt, token, inFullView(content), capabilities));
  }

  /** Gives the reply; nothing for a second tap. */
  async accept(press: ButtonPress, token: string): Promise<string | undefined> {
    const prompt = this.#claim(press, token);
    if (typeof prompt !== 'object') return prompt;
    try {
      await this.#context.sessions.acceptPlan(prompt.sessionId, prompt.planPath);
      return '✅ Plan accepted. Agent resuming.';
    } catch (error) {
      this.#logFailure('acceptPlan failed', 'plan_accept_failed', prompt, error);
      return "❌ Couldn't accept the plan. Check the desktop app.";
    }
  }

  /** Gives the reply; nothing for a second tap, or in a chat that is no longer bound. */
  async compactThenAccept(press: ButtonPress, token: string): Promise<string | undefined> {
    const { sessions, bindings } = this.#context;
    const prompt = this.#claim(press, token);
    if (typeof prompt !== 'object') return prompt;
    if (!bindings.findByChannel(press)) return undefined;
    const { sessionId, planPath } = prompt;
    const fail = (error: unknown) => {
      this.#compacting.delete(sessionId);
      this.#logFailure('compact dispatch failed', 'plan_compact_failed', prompt, error);
    };
    this.#compacting.set(sessionId, { ...prompt, createdAt: Date.now() });
    try {
      await sessions.setPendingPlanExecution(sessionId, planPath, '');
      await deliver(sessions, sessionId, { text: '/compact' }, fail);
      return '♻️ Compacting conversation, then executing the plan…';
    } catch (error) {
      fail(error);
      return "❌ Couldn't start compaction. Check the desktop app.";
    }
  }

  /** The conversation has gone on: the plan was accepted in a window or is to be changed, and must not run again. */
  withdraw(sessionId: string): void {
    this.#revoke((prompt) => prompt.sessionId === sessionId);
  }

  async onCompacted(sessionId: string): Promise<void> {
    const { sessions, log } = this.#context;
    const prompt = this.#compacting.get(sessionId);
    if (!prompt) return;
    this.#compacting.delete(sessionId);
    if (Date.now() - prompt.createdAt > COMPACT_ACCEPT_TTL_MS) {
      return log.warn('dropping stale compact-accept entry', { event: 'plan_compact_stale', sessionId });
    }
    const tell = (text: string) => prompt.outbox.enqueue(() => prompt.outbox.send(text));
    try {
      // Before anything else: an open window hears of the compaction too, and would run the plan a second time.
      if (!(await sessions.markPendingPlanExecutionDispatched(sessionId))) return;
      await sessions.acceptPlan(sessionId, prompt.planPath);
      tell('✅ Plan executing after compaction.');
      await sessions.clearPendingPlanExecution(sessionId);
    } catch (error) {
      this.#logFailure('post-compaction acceptPlan failed', 'plan_post_compact_accept_failed', prompt, error);
      tell("❌ Compaction finished but the plan couldn't execute. Check the desktop app.");
    }
  }

  async #show(prompt: Prompt, token: string, content: string, { inlineButtons }: AdapterCapabilities): Promise<void> {
    const { outbox } = prompt;
    if (!this.#byToken.has(token)) return;
    if (!inlineButtons) {
      return outbox.send('📝 A plan is ready for review. Open the desktop app to inspect and approve it.');
    }
    const isExploring = findSession(this.#context, prompt.sessionId)?.permissionMode === 'safe';
    try {
      const sent = await outbox
        .sendButtons(`📝 *Plan ready for review*\n\n${planBody(content)}${isExploring ? SWITCHES_MODE : ''}`, [
          { id: `plan:accept:${token}`, label: '✅ Accept plan' },
          { id: `plan:compact:${token}`, label: '♻️ Accept & compact' },
        ])
        .finally(() => (prompt.shownAt = Date.now()));
      prompt.messageId = sent.messageId;
      if (content.length > PLAN_INLINE_LIMIT) await outbox.sendFile(Buffer.from(content), 'plan.md', 'Full plan');
    } catch (error) {
      const reason = `couldn't render inline: ${messageOf(error)}`;
      await outbox.send(`📝 A plan is ready for review (${reason}). Open the desktop app to approve it.`);
    }
  }

  /**
   * For all chats of the session at once, so that neither a second press nor a second chat accepts it again. Where the
   * press doesn't count, gives the reply that says why, if there is one.
   */
  #claim(press: ButtonPress, token: string): Prompt | string | undefined {
    if (this.#accepted.has(token)) return undefined;
    const prompt = this.#byToken.get(token);
    if (!prompt || !isSameChat(prompt.outbox.binding, press)) return EXPIRED;
    if (isJustShown(prompt)) return JUST_SHOWN;
    this.withdraw(prompt.sessionId);
    if (Date.now() - prompt.createdAt > PLAN_TTL_MS) return EXPIRED;
    this.#accepted.set(token, true);
    return prompt;
  }

  #revoke(matches: (prompt: Prompt) => boolean): void {
    for (const [token, prompt] of this.#byToken) {
      if (!matches(prompt)) continue;
      this.#byToken.delete(token);
      if (prompt.messageId) prompt.outbox.clearButtons(prompt.messageId);
    }
  }

  #logFailure(message: string, event: string, { sessionId }: Prompt, error: unknown): void {
    this.#context.log.error(message, { event, sessionId, error: messageOf(error) });
  }
}
