import type { DraftAttachmentRef, FileAttachment, SessionDraft } from '@velto/shared/config/types';
import { desktopApi } from '../desktop-api.ts';
import { reportError } from '../error-reporter.ts';
import { attachmentFromContentRef, toDraftRef } from './drafts.ts';
import { coerceInputText } from './input-text.ts';

export const DRAFT_SAVE_DEBOUNCE_MS = 500;

async function restoreAttachment(ref: DraftAttachmentRef): Promise<FileAttachment | null> {
  const inline = attachmentFromContentRef(ref);
  if (inline) return inline;
  const file = await desktopApi()
    .readUserAttachment(ref.path)
    .catch(() => null);
  if (!file) console.warn('A file attached to a draft is gone:', ref.path);
  return file;
}

/**
 * Unsent input of all sessions. It lives outside the drawn state: typing must not redraw anything above the
 * composer. Each session is saved after a pause of its own.
 */
export class DraftKeeper {
  #drafts = new Map<string, SessionDraft>();
  #timers = new Map<string, ReturnType<typeof setTimeout>>();

  /** What was typed while the stored drafts were on their way stays. */
  load(drafts: Record<string, SessionDraft>): void {
    this.#drafts = new Map([...Object.entries(drafts), ...this.#drafts]);
  }

  getText = (sessionId: string): string => coerceInputText(this.#drafts.get(sessionId)?.text);
  getAttachmentRefs = (sessionId: string): DraftAttachmentRef[] => this.#drafts.get(sessionId)?.attachments ?? [];

  setText = (sessionId: string, value: unknown): void =>
    this.#set(sessionId, coerceInputText(value), this.getAttachmentRefs(sessionId));

  setAttachments = (sessionId: string, attachments: FileAttachment[]): void => {
    const refs = attachments.map((attachment) => {
      const ref = toDraftRef(attachment);
      if (!ref) console.warn('Too large to keep in the draft:', attachment.name, attachment.size);
      return ref;
    });
    this.#set(
      sessionId,
      this.getText(sessionId),
      refs.filter((ref) => ref !== undefined),
    );
  };

  hydrateAttachments = async (sessionId: string): Promise<FileAttachment[]> => {
    const restored = await Promise.all(this.getAttachmentRefs(sessionId).map(restoreAttachment));
    return restored.filter((attachment) => attachment !== null);
  };

  /** Forgets what is in memory, as on a change of the workspace, and first writes what has not been written. */
  clear(): void {
    this.flush();
    this.#drafts.clear();
  }

  flush = (): void => {
    for (const sessionId of this.#timers.keys()) this.#save(sessionId);
  };

  #set(sessionId: string, text: string, attachments: DraftAttachmentRef[]): void {
    if (!text && attachments.length === 0) this.#drafts.delete(sessionId);
    else this.#drafts.set(sessionId, { text, ...(attachments.length > 0 && { attachments }) });
    clearTimeout(this.#timers.get(sessionId));
    this.#timers.set(
      sessionId,
      setTimeout(() => this.#save(sessionId), DRAFT_SAVE_DEBOUNCE_MS),
    );
  }

  /** An empty draft deletes the stored one. */
  #save(sessionId: string): void {
    clearTimeout(this.#timers.get(sessionId));
    this.#timers.delete(sessionId);
    desktopApi()
      .setDraft(sessionId, this.#drafts.get(sessionId) ?? { text: '' })
      .catch(reportError);
  }
}
