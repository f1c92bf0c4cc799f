import type { SessionDraft } from '@velto/shared/config/types';

/** A message that leaves within this time needs no place in the draft. */
const PATIENCE_MS = 500;

interface Leaving extends SessionDraft {
  isStored?: boolean;
  hasFailed?: boolean;
}

/**
 * Messages that have left their composer, until the server has them. Each chat's stored draft begins with them, so they
 * come back after a crash of the window; the composer doesn't show them. `save` stores a chat's draft by way of
 * `addTo`.
 */
export class LeavingMessages {
  readonly #bySession = new Map<string, readonly Leaving[]>();
  readonly #save: (sessionId: string) => void;

  constructor(save: (sessionId: string) => void) {
    this.#save = save;
  }

  /** `sent` tells whether the message has arrived. One that has not stays until the same text is sent again. */
  async keep(sessionId: string, message: SessionDraft, sent: Promise<boolean>): Promise<void> {
    const leaving: Leaving = { ...message };
    this.#bySession.set(sessionId, [...this.#of(sessionId), leaving]);
    const timer = setTimeout(() => this.#save(sessionId), PATIENCE_MS);
    leaving.hasFailed = !(await sent);
    if (leaving.hasFailed) return;
    clearTimeout(timer);
    this.#letGo(sessionId, message.text, leaving);
  }

  /** A line can break between the server taking a message and saying so; the chat then tells of it after all. */
  noteArrived(sessionId: string, text: string): void {
    this.#letGo(sessionId, text);
  }

  has = (sessionId: string): boolean => this.#bySession.has(sessionId);

  /** The chats whose stored draft lacks one. */
  getUnsaved(): string[] {
    const chats = [...this.#bySession].filter(([, messages]) => messages.some(({ isStored }) => !isStored));
    return chats.map(([sessionId]) => sessionId);
  }

  /** The draft as it is to be stored. */
  addTo(sessionId: string, draft: SessionDraft): SessionDraft {
    const leaving = this.#of(sessionId);
    if (leaving.length === 0) return draft;
    for (const message of leaving) message.isStored = true;
    const parts = [...leaving, draft];
    return {
      text: parts.flatMap(({ text }) => text || []).join('\n\n'),
      attachments: parts.flatMap(({ attachments = [] }) => attachments),
    };
  }

  forget = (sessionId: string): void => void this.#bySession.delete(sessionId);

  #of = (sessionId: string): readonly Leaving[] => this.#bySession.get(sessionId) ?? [];

  /** Others of the same text may still be on their way, each with files of its own. */
  #letGo(sessionId: string, text: string, arrived?: Leaving): void {
    const all = this.#of(sessionId);
    const staying = all.filter((other) => other !== arrived && !(other.hasFailed && other.text === text));
    if (staying.length === all.length) return;
    if (staying.length > 0) this.#bySession.set(sessionId, staying);
    else this.forget(sessionId);
    if (all.some((other) => other.isStored && !staying.includes(other))) this.#save(sessionId);
  }
}
