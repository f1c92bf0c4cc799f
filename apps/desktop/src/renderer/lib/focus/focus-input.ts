/** The session whose composer, or the colleague whose name, takes the focus once it is there. The latest request wins. */
let pendingFocus: string | undefined;

export function queuePendingFocusForSession(sessionId?: string): void {
  if (sessionId) pendingFocus = sessionId;
}

export function dispatchFocusInputEvent({ sessionId }: { sessionId?: string } = {}): void {
  queuePendingFocusForSession(sessionId);
  window.dispatchEvent(new CustomEvent('velto:focus-input', { detail: { sessionId } }));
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
