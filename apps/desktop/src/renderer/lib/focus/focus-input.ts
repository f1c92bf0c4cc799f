import { findFocusedField } from './aim.ts';

/** The session whose composer, or the colleague whose name, takes the focus once it is there. The latest request wins. */
let pendingFocus: string | undefined;

export function queuePendingFocusForSession(sessionId?: string): void {
  if (sessionId) pendingFocus = sessionId;
}

export function dispatchFocusInputEvent({ sessionId }: { sessionId?: string } = {}): void {
  queuePendingFocusForSession(sessionId);
  window.dispatchEvent(new CustomEvent('velto:focus-input', { detail: { sessionId } }));
}

/** A menu, or the button whose popup is open. */
const OPENED = '[aria-haspopup][aria-expanded=true], [role=menu]:not([data-closed])';

/**
 * For what floated above a chat and closes. Who has clicked into another field writes there, and must not go on in the
 * draft. Nor must who has opened another popup, which would close as soon as the composer took the focus.
 */
export function returnToComposer(sessionId: string): void {
  // By then a field of its own is gone, or marked as closed.
  requestAnimationFrame(() => {
    if (document.activeElement?.closest(OPENED)) return;
    const field = findFocusedField();
    if (!field || field.closest('[data-closed]')) dispatchFocusInputEvent({ sessionId });
  });
}

export function consumePendingFocusForSession(sessionId?: string): boolean {
  if (!sessionId || sessionId !== pendingFocus) return false;
  pendingFocus = undefined;
  return true;
}

export const clearPendingFocusForSession = (sessionId?: string): void => void consumePendingFocusForSession(sessionId);

/** An event without a session is for the composer of the focused panel. */
export function shouldHandleScopedInputEvent(
  target: { sessionId?: string } | undefined,
  own: { sessionId?: string; isFocusedPanel: boolean },
): boolean {
  return target?.sessionId ? target.sessionId === own.sessionId : own.isFocusedPanel;
}
