import type { StoredAttachment } from '@velto/core/index';
import { pathsOf } from '@velto/shared/config/drafts/merge-attachments';
import type { DraftAttachmentRef, DraftOrigin, FileAttachment, SessionDraft } from '@velto/shared/config/types';
import { mergeTexts } from '@velto/shared/utils/merge-texts';
import { desktopApi } from '../desktop-api.ts';
import { reportError } from '../error-reporter.ts';
import { isComposing } from '../focus/composing.ts';
import { attachmentFromContentRef, toDraftRef, withoutSecondCopy } from './drafts.ts';
import { appendRestoredInput, coerceInputText } from './input-text.ts';
import { restoreInput, type showDraft } from './show-draft.ts';

export const DRAFT_SAVE_DEBOUNCE_MS = 500;
/** Who types fluently makes no pause, and a crash would take the whole paragraph. */
const MAX_UNSAVED_MS = 2000;
/** How long after a key somebody may still be in mid-word. */
const WRITING_MS = 3000;

/** A sent message, until it has arrived. */
interface Leaving extends SessionDraft {
  isStored?: boolean;
  hasFailed?: boolean;
}

/** What the server has of a draft. Several texts after a broken line, which leaves open what has arrived. */
interface Base extends DraftOrigin {
  texts: readonly string[];
}

function toRefs(attachments: readonly FileAttachment[]): DraftAttachmentRef[] {
  const refs = attachments.map((attachment) => {
    const ref = toDraftRef(withoutSecondCopy(attachment));
    if (!ref) console.warn('Too large to keep in the draft:', attachment.name, attachment.size);
    return ref;
  });
  return refs.filter((ref) => ref !== undefined);
}

async function restoreAttachment(ref: DraftAttachmentRef): Promise<FileAttachment | null> {
  const inline = attachmentFromContentRef(ref);
  if (inline) return inline;
  const { readUserAttachment, readStoredAttachment } = desktopApi();
  const read = (from: typeof readUserAttachment) => from(ref.path).catch(() => null);
  // A message that comes back left its files at the workspace's server, which may be another machine.
  const file = (await read(readUserAttachment)) ?? (await read(readStoredAttachment));
  if (!file) console.warn('A file attached to a draft is gone:', ref.path);
  // The copy that a session keeps of a file has a longer name.
  return file && { ...file, name: ref.name };
}

/**
 * Unsent input of all sessions. It lives outside the drawn state: typing must not redraw anything above the
 * composer. Each session is saved after a pause of its own.
 */
export class DraftKeeper {
  #drafts = new Map<string, SessionDraft>();
  #timers = new Map<string, ReturnType<typeof setTimeout>>();
  #unsavedSince = new Map<string, number>();
  /** The last save of each draft, while it is on its way or when it has failed. */
  #unconfirmed = new Map<string, Promise<unknown>>();
  #bases = new Map<string, Base>();
  readonly #window = crypto.randomUUID();
  #steps = 0;
  /** What the server has of each draft's files. Their contents, up to 20 MB each, don't go along with every few words. */
  #known = new Map<string, readonly DraftAttachmentRef[]>();
  /** By session. They are stored as the beginning of its draft, and so come back after a crash of the window. */
  #leaving = new Map<string, Leaving[]>();
  /** Counts this window's edits of each draft. */
  #edits = new Map<string, number>();
  /** Where the user wrote last, until they look at another window. */
  #last = { sessionId: '', at: 0 };
  readonly #onReplaced: typeof showDraft;

  /** `onReplaced` hears of drafts that came from elsewhere, so that a composer can show them. */
  constructor(onReplaced: typeof showDraft = () => {}) {
    this.#onReplaced = onReplaced;
  }

  /** What was typed while the stored drafts were on their way stays. `edits` is their state when they were asked for. */
  load(drafts: Record<string, SessionDraft>, edits?: ReadonlyMap<string, number>): void {
    for (const [sessionId, draft] of Object.entries(drafts)) {
      // A message that is still leaving stands in the stored draft, but no longer in this one.
      if (this.#leaving.has(sessionId) || this.#edits.get(sessionId) !== edits?.get(sessionId)) continue;
      this.#adopt(sessionId, draft);
    }
  }

  /** For a window that has missed what others saved. */
  async reload(): Promise<void> {
    await this.saveAll();
    // Typed since then.
    this.flush();
    const edits = new Map(this.#edits);
    const stored = await desktopApi().getAllDrafts();
    const gone = [...this.#drafts.keys()].filter((sessionId) => !stored[sessionId]);
    this.load({ ...stored, ...Object.fromEntries(gone.map((sessionId) => [sessionId, { text: '' }])) }, edits);
  }

  /** Takes over what another window saved. With `text`, nothing else has changed. */
  async refresh(sessionId: string, text?: string): Promise<void> {
    // The server adds what is typed here, and answers with both.
    if (this.#timers.has(sessionId)) return;
    if (text !== undefined) {
      if (!this.#unconfirmed.has(sessionId)) this.#takeOver(sessionId, text);
      return;
    }
    const edits = this.#edits.get(sessionId);
    const stored = await desktopApi().getDraft(sessionId);
    if (this.#leaving.has(sessionId) || edits !== this.#edits.get(sessionId)) return;
    this.#adopt(sessionId, stored ?? { text: '' });
  }

  getText = (sessionId: string): string => coerceInputText(this.#drafts.get(sessionId)?.text);
  /** Of drafts that this window's user has changed, and not only another one's. */
  getEditedIds = (): Iterable<string> => this.#edits.keys();
  getAttachmentRefs = (sessionId: string): DraftAttachmentRef[] => this.#drafts.get(sessionId)?.attachments ?? [];

  setText = (sessionId: string, value: unknown): void =>
    this.#set(sessionId, coerceInputText(value), this.getAttachmentRefs(sessionId));

  setAttachments = (sessionId: string, attachments: FileAttachment[]): void =>
    this.#set(sessionId, this.getText(sessionId), toRefs(attachments));

  /** `sent` tells whether the message has arrived. One that has not stays until it is sent again. */
  async keepUntilSent(
    sessionId: string,
    text: string,
    attachments: readonly FileAttachment[],
    sent: Promise<boolean>,
  ): Promise<void> {
    const leaving: Leaving = { text, attachments: toRefs(attachments) };
    this.#leaving.set(sessionId, [...this.#leavingOf(sessionId), leaving]);
    const timer = setTimeout(() => this.#save(sessionId), DRAFT_SAVE_DEBOUNCE_MS);
    leaving.hasFailed = !(await sent);
    if (leaving.hasFailed) return;
    clearTimeout(timer);
    this.#letGo(sessionId, text);
  }

  /** A line can break between the server taking a message and saying so; the chat then tells of it after all. */
  noteArrived(sessionId: string, text: string): void {
    const hasFailed = this.#leavingOf(sessionId).some((message) => message.hasFailed && message.text === text);
    if (hasFailed) this.#letGo(sessionId, text);
  }

  #letGo(sessionId: string, text: string): void {
    const all = this.#leavingOf(sessionId);
    const staying = all.filter((other) => other.text !== text);
    if (staying.length > 0) this.#leaving.set(sessionId, staying);
    else this.#leaving.delete(sessionId);
    if (all.some((other) => other.isStored && !staying.includes(other))) this.#save(sessionId);
  }

  /** What was not sent after all comes below what has been written since. */
  giveBack = (sessionId: string, text: string, files: readonly (StoredAttachment | FileAttachment)[] = []): void => {
    const written = this.getText(sessionId);
    const all = appendRestoredInput(written, text);
    const refs = files.flatMap((file) =>
      'storedPath' in file ? { path: file.storedPath, name: file.name } : toRefs([file]),
    );
    this.#set(sessionId, all, [...this.getAttachmentRefs(sessionId), ...refs]);
    (refs.length > 0 ? this.#onReplaced : restoreInput)(sessionId, all, written !== '');
  };

  hydrateAttachments = async (sessionId: string): Promise<FileAttachment[]> => {
    const restored = await Promise.all(this.getAttachmentRefs(sessionId).map(restoreAttachment));
    return restored.filter((attachment) => attachment !== null);
  };

  /** For a window that is left. */
  flush = (): void => {
    this.#last.sessionId = '';
    for (const sessionId of this.#unsaved()) this.#save(sessionId);
  };

  /** Also tries again what has failed before. Rejects when a draft is not stored. */
  saveAll = async (): Promise<true> => {
    for (const sessionId of new Set([...this.#unsaved(), ...this.#unconfirmed.keys()])) this.#save(sessionId);
    await Promise.all(this.#unconfirmed.values());
    return true;
  };

  /** For a session that is gone. Answers what was written in it here, with messages that had not left yet. */
  forget(sessionId: string): string {
    const written = this.#edits.has(sessionId) ? this.#toStored(sessionId).text : '';
    clearTimeout(this.#timers.get(sessionId));
    const maps = [this.#timers, this.#unsavedSince, this.#unconfirmed, this.#known, this.#leaving, this.#edits];
    for (const map of [...maps, this.#bases, this.#drafts]) map.delete(sessionId);
    // Its writer may go on after a space.
    return written.trim() && written;
  }

  #leavingOf = (sessionId: string): Leaving[] => this.#leaving.get(sessionId) ?? [];

  #unsaved(): Set<string> {
    const leaving = [...this.#leaving].filter(([, messages]) => messages.some(({ isStored }) => !isStored));
    return new Set([...this.#timers.keys(), ...leaving.map(([sessionId]) => sessionId)]);
  }

  /** The draft as it is stored. */
  #toStored(sessionId: string): SessionDraft {
    const draft = this.#drafts.get(sessionId) ?? { text: '' };
    const leaving = this.#leavingOf(sessionId);
    if (leaving.length === 0) return draft;
    for (const message of leaving) message.isStored = true;
    const parts = [...leaving, draft];
    return {
      text: parts.flatMap(({ text }) => text || []).join('\n\n'),
      attachments: parts.flatMap(({ attachments = [] }) => attachments),
    };
  }

  #startFrom(sessionId: string, text: string, files: string[]): Base {
    const base = { window: this.#window, step: ++this.#steps, files, texts: [text] };
    this.#bases.set(sessionId, base);
    return base;
  }

  #baseOf = (sessionId: string): Base => this.#bases.get(sessionId) ?? this.#startFrom(sessionId, '', []);

  /** Another window has changed the stored text, too. What was typed here since stays. */
  #takeOver(sessionId: string, text: string, files = this.#baseOf(sessionId).files): void {
    const base = this.#baseOf(sessionId).texts.at(-1)!;
    const own = this.getText(sessionId);
    const merged = mergeTexts(base, text, own);
    // The answer to the next save brings it again.
    const isTooEarly = merged !== own && isComposing();
    this.#startFrom(sessionId, isTooEarly ? base : text, files);
    if (merged !== own && !isTooEarly) this.#replace(sessionId, { ...this.#drafts.get(sessionId), text: merged });
  }

  /** What the server has told of. */
  #adopt(sessionId: string, draft: SessionDraft): void {
    const { text, attachments = [] } = draft;
    this.#startFrom(sessionId, text, pathsOf(attachments));
    this.#known.set(sessionId, attachments);
    this.#replace(sessionId, draft);
  }

  #replace(sessionId: string, draft: SessionDraft): void {
    if (draft.text || draft.attachments) this.#drafts.set(sessionId, draft);
    else this.#drafts.delete(sessionId);
    const isWriting = this.#last.sessionId === sessionId && Date.now() - this.#last.at < WRITING_MS;
    this.#onReplaced(sessionId, this.getText(sessionId), isWriting);
  }

  #set(sessionId: string, text: string, attachments: DraftAttachmentRef[]): void {
    this.#edits.set(sessionId, (this.#edits.get(sessionId) ?? 0) + 1);
    this.#last = { sessionId, at: Date.now() };
    if (!text && attachments.length === 0) this.#drafts.delete(sessionId);
    else this.#drafts.set(sessionId, { text, ...(attachments.length > 0 && { attachments }) });
    clearTimeout(this.#timers.get(sessionId));
    const since = this.#unsavedSince.get(sessionId) ?? Date.now();
    this.#unsavedSince.set(sessionId, since);
    const delay = Math.min(DRAFT_SAVE_DEBOUNCE_MS, since + MAX_UNSAVED_MS - Date.now());
    this.#timers.set(
      sessionId,
      setTimeout(() => this.#save(sessionId), delay),
    );
  }

  /** An empty draft deletes the stored one. */
  #save(sessionId: string): void {
    clearTimeout(this.#timers.get(sessionId));
    this.#timers.delete(sessionId);
    this.#unsavedSince.delete(sessionId);
    const draft = this.#toStored(sessionId);
    const { texts, ...origin } = this.#baseOf(sessionId);
    const saved = desktopApi().setDraft(sessionId, this.#withoutKnown(sessionId, draft), texts, origin);
    // While it is unknown what has arrived, the first ones stay, and this one takes the place of the last.
    this.#bases.set(sessionId, { ...origin, texts: [...(texts.length > 1 ? texts.slice(0, 3) : []), draft.text] });
    this.#unconfirmed.set(sessionId, saved);
    saved.then(
      (merged) => {
        if (this.#unconfirmed.get(sessionId) !== saved) return;
        this.#unconfirmed.delete(sessionId);
        const isNewest = this.#baseOf(sessionId).step === origin.step;
        this.#takeOver(sessionId, merged ?? draft.text, isNewest ? pathsOf(draft.attachments) : undefined);
      },
      (error: unknown) => {
        this.#known.delete(sessionId);
        const later = this.#baseOf(sessionId);
        if (later.texts.length === 1)
          this.#bases.set(sessionId, { ...later, texts: [...texts, draft.text, ...later.texts] });
        reportError(error);
      },
    );
  }

  #withoutKnown(sessionId: string, draft: SessionDraft): SessionDraft {
    const { text, attachments = [] } = draft;
    const known = this.#known.get(sessionId) ?? [];
    this.#known.set(sessionId, attachments);
    const isKnown = attachments.length === known.length && attachments.every((ref, index) => ref === known[index]);
    if (!isKnown || attachments.length === 0) return draft;
    return { text, attachments: attachments.map(({ path, name }) => ({ path, name })) };
  }
}
