/** Sessions whose composer takes the focus as soon as it is there. */
const pendingFocus = new Set<string>();

export function dispatchFocusInputEvent({ sessionId }: { sessionId?: string } = {}): void {
  if (sessionId) pendingFocus.add(sessionId);
  window.dispatchEvent(new CustomEvent('velto:focus-input', { detail: { sessionId } }));
}

export const consumePendingFocusForSession = (sessionId: string): boolean => pendingFocus.delete(sessionId);
export const clearPendingFocusForSession = (sessionId: string): void => void pendingFocus.delete(sessionId);

/** An event without a session is for the composer of the focused panel. */
export function shouldHandleScopedInputEvent(
  target: { sessionId?: string } | undefined,
  own: { sessionId?: string; isFocusedPanel: boolean },
): boolean {
  return target?.sessionId ? target.sessionId === own.sessionId : own.isFocusedPanel;
}
