import { pathsOf } from '@velto/shared/config/drafts/merge-attachments';
import { isEnoughNamed, nameOnly } from '@velto/shared/config/drafts/named-files';
import type { DraftAttachmentRef, DraftOrigin, SessionDraft } from '@velto/shared/config/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { desktopApi } from '../desktop-api.ts';
import { reportError } from '../error-reporter.ts';

/** Each load of the page counts as another window. */
const WINDOW = crypto.randomUUID();
let steps = 0;

/** Of a content that goes along with the text. A longer one would hold it up for as long as it takes itself. */
const SHORT = 64 * 1024;
const isLong = ({ content }: DraftAttachmentRef) => (content?.base64 ?? content?.text ?? '').length > SHORT;

/** An older server wants them with the text. */
const takesFiles = () => desktopApi().isChannelAvailable(RPC_CHANNELS.drafts.SET_FILES);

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
  /** The draft's files. Their contents, up to 20 MB each, don't go along with every few words. */
  #known: readonly DraftAttachmentRef[] = [];
  #unconfirmed?: Promise<unknown>;
  readonly #following = new Set<Promise<unknown>>();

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

  /** Settles when its files are there, too. */
  get arrival(): Promise<unknown> {
    return Promise.all([this.#unconfirmed, ...this.#following]);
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

  /** Whose contents the server has told of. */
  noteFiles(attachments: readonly DraftAttachmentRef[]): void {
    this.#known = [...this.#known, ...attachments];
  }

  /** `onStored` hears the text that is stored now, with what others wrote, unless a later save is on its way. */
  save(draft: SessionDraft, onStored: (text: string, files?: string[]) => void): void {
    const [texts, { files, ...origin }] = [this.#texts, this.#origin];
    const { refs, late } = this.#shorten(draft.attachments ?? []);
    // Another window seems to have taken off what is named here and missing there, as after a restart of the server.
    const before = files.filter((path) => !late.some((ref) => ref.path === path));
    const short = refs.length > 0 ? { ...draft, attachments: refs } : draft;
    const saved = desktopApi().setDraft(this.#sessionId, short, texts, { ...origin, files: before });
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
    if (late.length > 0) this.#sendFiles(late, saved);
  }

  /** Only once they are named: the server keeps no others. */
  #sendFiles(files: DraftAttachmentRef[], named: Promise<unknown>): void {
    const fail = (error: unknown) => {
      // The next save brings them again.
      this.#known = [];
      this.#unconfirmed = sent;
      reportError(error);
      throw error;
    };
    const sent: Promise<void> = named.then(() => desktopApi().setDraftFiles(this.#sessionId, files).catch(fail));
    this.#following.add(sent);
    const end = () => this.#following.delete(sent);
    sent.then(end, end);
  }

  /** What the server has is only named, and so is what comes `late`. */
  #shorten(attachments: readonly DraftAttachmentRef[]): { refs: DraftAttachmentRef[]; late: DraftAttachmentRef[] } {
    const known = this.#known;
    this.#known = attachments;
    const named = attachments.filter((ref) => isEnoughNamed(ref, attachments));
    const late = named.filter((ref) => !known.includes(ref) && isLong(ref) && takesFiles());
    const isEnough = (ref: DraftAttachmentRef) => named.includes(ref) && (known.includes(ref) || late.includes(ref));
    return { refs: attachments.map((ref) => (isEnough(ref) ? nameOnly(ref) : ref)), late };
  }
}
