import type { FileAttachment } from '@velto/shared/config/types';

export const DRAFT_CHANGED = 'velto:restore-input';

/** A new text, new files, or neither where the files have to be read again. */
export interface DraftChange {
  sessionId: string;
  text?: string;
  /** The text comes in mid-word. */
  isWriting?: boolean;
  attachments?: FileAttachment[];
}

const tell = (detail: DraftChange) => void window.dispatchEvent(new CustomEvent(DRAFT_CHANGED, { detail }));

/**
 * Makes the composers of a draft show its new text; without one, they read its files again. These can be large, and a
 * new text comes at every pause of who writes in another window.
 */
export const showDraft = (sessionId: string, text?: string, isWriting = false): void =>
  tell({ sessionId, text, isWriting });

/** The same chat may stand in two panels, and what is attached in one must not be lost by a file in the other. */
export const showFiles = (sessionId: string, attachments: FileAttachment[]): void => tell({ sessionId, attachments });
