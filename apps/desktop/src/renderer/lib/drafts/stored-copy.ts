import { pathsOf } from '@velto/shared/config/drafts/merge-attachments';
import type { DraftAttachmentRef, DraftOrigin, SessionDraft } from '@velto/shared/config/types';
import { desktopApi } from '../desktop-api.ts';
import { reportError } from '../error-reporter.ts';

/** Each load of the page counts as another window. */
const WINDOW = crypto.randomUUID();
let steps = 0;

const newOrigin = (files: string[]): DraftOrigin => ({ window: WINDOW, step: ++steps, files });

/**
 * What the server has of one draft, as far as this window knows. A save names it, so that the server can tell what was
 * changed here from what other windows have written.
 */
export class StoredCopy {
  readonly #sessionId: string;
  #origin = newOrigin([]);
  /** Several after a broken line, which leaves open what has arrived. */
  #texts: readonly string[] = [''];
  /** Its files. Their contents, up to 20 MB each, don't go along with every few words. */
  #known: readonly DraftAttachmentRef[] = [];
  #unconfirmed?: Promise<unknown>;

  constructor(sessionId: string) {
    this.#sessionId = sessionId;
  }

  get text(): string {
    return this.#texts.at(-1)!;
  }

  /** The last save, while it is on its way or when it has failed. */
  get unconfirmed(): Promise<unknown> | undefined {
    return this.#unconfirmed;
  }

  /** For a state that the server has told of. */
  note(text: string, files = this.#origin.files): void {
    this.#origin = newOrigin(files);
    this.#texts = [text];
  }

  noteDraft({ text, attachments = [] }: SessionDraft): void {
    this.note(text, pathsOf(attachments));
    this.#known = attachments;
  }

  /** `onStored` hears the text that is stored now, with what others wrote, unless a later save is on its way. */
  save(draft: SessionDraft, onStored: (text: string, files?: string[]) => void): void {
    const [texts, origin] = [this.#texts, this.#origin];
    const saved = desktopApi().setDraft(this.#sessionId, this.#withoutKnown(draft), texts, origin);
    // While it is unknown what has arrived, the first ones stay, and this one takes the place of the last.
    this.#texts = [...(texts.length > 1 ? texts.slice(0, 3) : []), draft.text];
    this.#unconfirmed = saved;
    saved.then(
      (merged) => {
        if (this.#unconfirmed !== saved) return;
        this.#unconfirmed = undefined;
        const isNewest = this.#origin.step === origin.step;
        onStored(merged ?? draft.text, isNewest ? pathsOf(draft.attachments) : undefined);
      },
      (error: unknown) => {
        this.#known = [];
        if (this.#texts.length === 1) this.#texts = [...texts, draft.text, ...this.#texts];
        reportError(error);
      },
    );
  }

  #withoutKnown(draft: SessionDraft): SessionDraft {
    const { text, attachments = [] } = draft;
    const known = this.#known;
    this.#known = attachments;
    if (attachments.length === 0) return draft;
    // Older drafts may hold several pasted files under one name, which alone would mean the first.
    const isEnough = (ref: DraftAttachmentRef) =>
      known.includes(ref) && !attachments.some((other) => other !== ref && other.path === ref.path);
    return {
      text,
      attachments: attachments.map((ref) => (isEnough(ref) ? { path: ref.path, name: ref.name } : ref)),
    };
  }
}
