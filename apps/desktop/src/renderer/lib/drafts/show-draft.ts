import type { FileAttachment } from '@velto/shared/config/types';

export const DRAFT_REPLACED = 'velto:draft-replaced';

/**
 * Makes the composers of a draft show its new text; without one, they read its files again. These can be large, and a
 * new text comes at every pause of who writes in another window. `isWriting` for a text that comes in mid-word.
 */
export function showDraft(sessionId: string, text?: string, isWriting = false): void {
  window.dispatchEvent(new CustomEvent(DRAFT_REPLACED, { detail: { sessionId, text, isWriting } }));
}

/** For a text that comes back, while the composers keep their files. */
export function restoreInput(sessionId: string, text: string, isWriting = false): void {
  window.dispatchEvent(new CustomEvent('velto:restore-input', { detail: { sessionId, text, isWriting } }));
}

export const DRAFT_WRITTEN = 'velto:draft-written';

/** The same chat may stand in two panels; what is written in one composer must not be lost by a word in the other. */
export function shareDraft(sessionId: string, change: { text: string } | { attachments: FileAttachment[] }): void {
  window.dispatchEvent(new CustomEvent(DRAFT_WRITTEN, { detail: { sessionId, ...change } }));
}
