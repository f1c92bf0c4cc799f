import type { ErrorAction } from '@velto/core/index';
import { dispatchFocusInputEvent } from '../../../lib/focus/focus-input.ts';

export interface HandleErrorMessageActionOptions {
  sessionId?: string;
  onOpenUrl?: (url: string) => void;
  onOpenSettings?: () => void;
  onReauthenticate?: () => void;
  onRetryFocus?: (target: { sessionId?: string }) => void;
  onRetry?: () => void;
  /** Shortens the conversation, where it has grown too long for the model. */
  onCompact?: () => void;
}

/** Agents also offer commands that only a terminal could run; a button that does nothing would mislead. */
export function canRunErrorMessageAction(
  { action, command, url }: ErrorAction,
  { onOpenUrl, onCompact, onRetry }: HandleErrorMessageActionOptions,
) {
  if (action === 'open_url') return Boolean(url && onOpenUrl);
  // Without it the error stands in a record that has no input either.
  if (action === 'retry') return Boolean(onRetry);
  if (command === '/compact') return Boolean(onCompact);
  return action === 'settings' || action === 'reauth';
}

/** Runs a button of an error message. Without a way to send again, a retry leads the user to the input. */
export function handleErrorMessageAction(
  { action, command, url }: ErrorAction,
  options: HandleErrorMessageActionOptions = {},
): void {
  const { sessionId, onOpenUrl, onOpenSettings, onRetry, onRetryFocus = dispatchFocusInputEvent } = options;
  if (action === 'open_url' && url) onOpenUrl?.(url);
  if (command === '/compact') options.onCompact?.();
  if (action === 'settings') onOpenSettings?.();
  if (action === 'reauth') (options.onReauthenticate ?? onOpenSettings)?.();
  if (action === 'retry') (onRetry ?? (() => onRetryFocus({ sessionId })))();
}
