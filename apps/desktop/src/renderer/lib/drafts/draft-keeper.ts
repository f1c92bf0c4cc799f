import type { StoredAttachment } from '@velto/core/index';
import { isAwaited, isSameFile } from '@velto/shared/config/drafts/named-files';
import type { DraftAttachmentRef, FileAttachment, SessionDraft } from '@velto/shared/config/types';
import { mergeTexts } from '@velto/shared/utils/merge-texts';
import { holdClose } from '../before-close.ts';
import { desktopApi } from '../desktop-api.ts';
import { isComposing } from '../focus/composing.ts';
import { isSameRef, restoreAttachment, toRefs } from './draft-attachments.ts';
import { appendRestoredInput, coerceInputText } from './input-text.ts';
import { LeavingMessages } from './leaving-messages.ts';
import type { showDraft } from './show-draft.ts';
import { StoredCopy } from './stored-copy.ts';

export const DRAFT_SAVE_DEBOUNCE_MS = 500;
/** Who types fluently makes no pause, and a crash would take the whole paragraph. */
const MAX_UNSAVED_MS = 2000;
/** How long after a key somebody may still be in mid-word. */
const WRITING_MS = 3000;

/**
 * Unsent input of all sessions. It lives outside the drawn state: typing must not redraw anything above the
 * composer. Each session is saved after a pause of its own.
 */
export class DraftKeeper {
  #drafts = new Map<string, SessionDraft>();
  /** What was typed and waits for a pause to be saved. */
  #unsaved = new Map<string, { since: number; timer: ReturnType<typeof setTimeout> }>();
  #copies = new Map<string, StoredCopy>();
  readonly #leaving = new LeavingMessages((sessionId) => this.#save(sessionId));
  /** Counts this window's edits of each draft. */
  #edits = new Map<string, number>();
  /** Where the user wrote last, until they look at another window. */
  #last = { sessionId: '', at: 0 };
  readonly #onReplaced: typeof showDraft;

  /** `onReplaced` hears of drafts that came from elsewhere, so that a composer can show them. */
  constructor(onReplaced: typeof showDraft = () => {}) {
    this.#onReplaced = onReplaced;
  }

  /**
   * What was typed while the stored drafts were on their way stays. `edits` is their state when they were asked for.
   */
  load(drafts: Record<string, SessionDraft>, edits?: ReadonlyMap<string, number>): void {
    for (const [sessionId, draft] of Object.entries(drafts)) {
      // A message that is still leaving stands in the stored draft, but no longer in this one.
      if (this.#leaving.has(sessionId) || this.#edits.get(sessionId) !== edits?.get(sessionId)) continue;
      this.#adopt(sessionId, draft);
    }
  }

  /** For a window that has missed what others saved. */
  async reload(): Promise<void> {
    const edits = new Map(this.#edits);
    await this.saveAll();
    const stored = await desktopApi().getAllDrafts({ contents: false });
    const gone = [...this.#drafts.keys()].filter((sessionId) => !stored[sessionId]);
    this.load({ ...stored, ...Object.fromEntries(gone.map((sessionId) => [sessionId, { text: '' }])) }, edits);
  }

  /** Takes over what another window saved. With `text`, nothing else has changed. */
  async refresh(sessionId: string, text?: string): Promise<void> {
    // The server adds what is typed here, and answers with both.
    if (this.#unsaved.has(sessionId)) return;
    if (text !== undefined) {
      if (!this.#copyOf(sessionId).unconfirmed) this.#takeOver(sessionId, text);
      return;
    }
    const edits = this.#edits.get(sessionId);
    // The server tells of no file before it has the whole.
    await this.#copyOf(sessionId).arrival;
    const stored = await desktopApi().getDraft(sessionId);
    if (this.#leaving.has(sessionId) || edits !== this.#edits.get(sessionId)) return;
    this.#adopt(sessionId, stored ?? { text: '' });
  }

  hasDraft = (sessionId: string): boolean =>
    this.getText(sessionId) !== '' || this.getAttachmentRefs(sessionId).length > 0;
  getText = (sessionId: string): string => this.#drafts.get(sessionId)?.text ?? '';
  /** Of drafts that this window's user has changed, and not only another one's. */
  getEditedIds = (): Iterable<string> => this.#edits.keys();
  getAttachmentRefs = (sessionId: string): DraftAttachmentRef[] => this.#drafts.get(sessionId)?.attachments ?? [];

  setText = (sessionId: string, value: unknown): void =>
    this.#set(sessionId, coerceInputText(value), this.getAttachmentRefs(sessionId));

  setAttachments = (sessionId: string, attachments: FileAttachment[]): void => {
    const refs = this.#toRefs(sessionId, attachments);
    // No composer could show them without their contents, so nobody has taken them off.
    const isUnseen = (ref: DraftAttachmentRef) => isAwaited(ref) && !refs.some((other) => isSameFile(other, ref));
    const unseen = this.getAttachmentRefs(sessionId).filter(isUnseen);
    this.#set(sessionId, this.getText(sessionId), [...unseen, ...refs]);
  };

  /** For a message that leaves this draft's composer. */
  keepUntilSent = (
    sessionId: string,
    text: string,
    attachments: readonly FileAttachment[],
    sent: Promise<boolean>,
  ): Promise<void> => this.#leaving.keep(sessionId, { text, attachments: this.#toRefs(sessionId, attachments) }, sent);

  /** For a message whose way out of this draft's composer is a long one. It comes back when `send` fails. */
  async sendFrom(
    sessionId: string,
    text: string,
    attachments: readonly FileAttachment[] | undefined,
    send: () => Promise<unknown>,
  ): Promise<void> {
    const sent = send();
    const isSafe = sent.then(
      () => true,
      () => {
        this.giveBack(sessionId, text, attachments);
        return true;
      },
    );
    await this.keepUntilSent(sessionId, text, attachments ?? [], holdClose(isSafe));
    await sent;
  }

  noteArrived = (sessionId: string, text: string): void => this.#leaving.noteArrived(sessionId, text);

  /** What was not sent after all comes below what has been written since. */
  giveBack = (sessionId: string, text: string, files: readonly (StoredAttachment | FileAttachment)[] = []): void => {
    const written = this.getText(sessionId);
    const all = appendRestoredInput(written, text);
    const refs = files.flatMap((file) =>
      'storedPath' in file ? { path: file.storedPath, name: file.name } : toRefs([file]),
    );
    this.#set(sessionId, all, [...this.getAttachmentRefs(sessionId), ...refs]);
    if (text) this.#onReplaced(sessionId, all, written !== '');
    if (refs.length > 0) this.#onReplaced(sessionId);
  };

  hydrateAttachments = async (sessionId: string): Promise<FileAttachment[]> => {
    const isShort = this.getAttachmentRefs(sessionId).some(isAwaited);
    // The line can break under a large answer; the second question waits until it is back.
    if (isShort) await this.#fetchContents(sessionId).catch(() => this.#fetchContents(sessionId));
    const restored = await Promise.all(this.getAttachmentRefs(sessionId).map(restoreAttachment));
    return restored.filter((attachment) => attachment !== null);
  };

  /** For a window that is left. */
  flush = (): void => {
    this.#last.sessionId = '';
    for (const sessionId of this.#getUnsaved()) this.#save(sessionId);
  };

  /** Also tries again what has failed before. Rejects when a draft is not stored. */
  saveAll = async (): Promise<true> => {
    const uncertain = [...this.#copies].filter(([, { unconfirmed }]) => unconfirmed).map(([sessionId]) => sessionId);
    for (const sessionId of new Set([...this.#getUnsaved(), ...uncertain])) this.#save(sessionId);
    await Promise.all([...this.#copies.values()].map(({ arrival }) => arrival));
    return true;
  };

  /** For a session that is gone. Answers what was written in it here, with messages that had not left yet. */
  forget(sessionId: string): string {
    const written = this.#edits.has(sessionId) ? this.#toStored(sessionId).text : '';
    clearTimeout(this.#unsaved.get(sessionId)?.timer);
    for (const map of [this.#drafts, this.#unsaved, this.#copies, this.#edits]) map.delete(sessionId);
    this.#leaving.forget(sessionId);
    // Untrimmed: the writer may go on after a space.
    return written.trim() && written;
  }

  #getUnsaved = (): Set<string> => new Set([...this.#unsaved.keys(), ...this.#leaving.getUnsaved()]);

  #toStored = (sessionId: string): SessionDraft =>
    this.#leaving.addTo(sessionId, this.#drafts.get(sessionId) ?? { text: '' });

  /** A file that stays keeps its reference, so that its content isn't sent again. */
  #toRefs(sessionId: string, attachments: readonly FileAttachment[]): DraftAttachmentRef[] {
    const present = this.getAttachmentRefs(sessionId);
    return toRefs(attachments).map((ref) => present.find((other) => isSameRef(other, ref)) ?? ref);
  }

  /** Of files that the server has only named so far. */
  async #fetchContents(sessionId: string): Promise<void> {
    const { attachments: stored = [] } = (await desktopApi().getDraft(sessionId)) ?? {};
    const draft = this.#drafts.get(sessionId);
    if (!draft?.attachments) return;
    const find = (ref: DraftAttachmentRef) => stored.find((other) => isSameFile(other, ref)) ?? [];
    const attachments = draft.attachments.flatMap((ref) => (isAwaited(ref) ? find(ref) : ref));
    this.#drafts.set(sessionId, { ...draft, attachments });
    this.#copyOf(sessionId).noteFiles(attachments.filter((ref) => stored.includes(ref)));
  }

  #copyOf(sessionId: string): StoredCopy {
    const copy = this.#copies.get(sessionId) ?? new StoredCopy(sessionId);
    this.#copies.set(sessionId, copy);
    return copy;
  }

  /** Another window has changed the stored text, too. What was typed here since stays. */
  #takeOver(sessionId: string, text: string, files?: string[]): void {
    const copy = this.#copyOf(sessionId);
    const own = this.getText(sessionId);
    const merged = mergeTexts(copy.text, text, own);
    // The answer to the next save brings it again.
    const isTooEarly = merged !== own && isComposing();
    copy.note(isTooEarly ? copy.text : text, files);
    if (merged !== own && !isTooEarly) this.#replace(sessionId, { ...this.#drafts.get(sessionId), text: merged });
  }

  /** What the server has told of. */
  #adopt(sessionId: string, draft: SessionDraft): void {
    this.#copyOf(sessionId).noteDraft(draft);
    this.#replace(sessionId, draft);
  }

  #replace(sessionId: string, draft: SessionDraft): void {
    const [before, files] = [this.getText(sessionId), this.#drafts.get(sessionId)?.attachments];
    if (draft.text || draft.attachments) this.#drafts.set(sessionId, draft);
    else this.#drafts.delete(sessionId);
    const isWriting = this.#last.sessionId === sessionId && Date.now() - this.#last.at < WRITING_MS;
    const text = this.getText(sessionId);
    if (text !== before) this.#onReplaced(sessionId, text, isWriting);
    if (draft.attachments !== files) this.#onReplaced(sessionId);
  }

  #set(sessionId: string, text: string, attachments: DraftAttachmentRef[]): void {
    this.#edits.set(sessionId, (this.#edits.get(sessionId) ?? 0) + 1);
    this.#last = { sessionId, at: Date.now() };
    if (!text && attachments.length === 0) this.#drafts.delete(sessionId);
    else this.#drafts.set(sessionId, { text, ...(attachments.length > 0 && { attachments }) });
    const { since = Date.now(), timer: earlier } = this.#unsaved.get(sessionId) ?? {};
    clearTimeout(earlier);
    const delay = Math.min(DRAFT_SAVE_DEBOUNCE_MS, since + MAX_UNSAVED_MS - Date.now());
    this.#unsaved.set(sessionId, { since, timer: setTimeout(() => this.#save(sessionId), delay) });
  }

  /** An empty draft deletes the stored one. */
  #save(sessionId: string): void {
    clearTimeout(this.#unsaved.get(sessionId)?.timer);
    this.#unsaved.delete(sessionId);
    const copy = this.#copyOf(sessionId);
    copy.save(this.#toStored(sessionId), (text, files) => {
      const isGone = this.#copies.get(sessionId) !== copy;
      if (!isGone) this.#takeOver(sessionId, text, files);
    });
  }
}
