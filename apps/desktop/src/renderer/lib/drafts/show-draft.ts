export const DRAFT_REPLACED = 'velto:draft-replaced';

/** Makes the composers of a draft show its new text and read its files again. */
export function showDraft(sessionId: string, text: string): void {
  window.dispatchEvent(new CustomEvent(DRAFT_REPLACED, { detail: { sessionId, text } }));
}
