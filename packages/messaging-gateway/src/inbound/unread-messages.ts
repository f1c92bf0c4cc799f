import { readClearing } from '@velto/core/wordless-command';
import type { SessionEvent } from '@velto/shared/protocol/sessions';

const MAX_QUOTE_LENGTH = 200;

interface UnreadMessage {
  text: string;
  /** Answers its sender. */
  reply(notice: string): void;
}

/**
 * What chats have written and the agent may not have read yet. A stop takes it out of the session and into the input of
 * a window, and its sender would wait for ever.
 */
export class UnreadMessages {
  readonly #bySession = new Map<string, UnreadMessage[]>();

  add(sessionId: string, message: UnreadMessage): void {
    this.#bySession.set(sessionId, [...(this.#bySession.get(sessionId) ?? []), message]);
  }

  onSessionEvent(event: SessionEvent): void {
    if (event.type !== 'complete' && event.type !== 'interrupted') return;
    const messages = this.#bySession.get(event.sessionId) ?? [];
    this.#bySession.delete(event.sessionId);
    const takenBack = (event.type === 'interrupted' && event.queuedMessages) || [];
    for (const { text, reply } of messages) {
      // The question waits apart from its "/clear".
      const asked = readClearing(text)?.question || text;
      if (!takenBack.some((queued) => queued.includes(asked))) continue;
      const quote = text.trim().slice(0, MAX_QUOTE_LENGTH).toWellFormed() || 'your file';
      reply(`⏹ Stopped before the agent had read this. Send it again if it still matters:\n\n${quote}`);
    }
  }
}
