/*
 * Shows an error of a conversation as an alert with a title, a text, buttons and details that
 * unfold. `ErrorMessage` gathers its handlers in one options object; `canRunErrorMessageAction`
 * uses it to filter the buttons a message brings, and `handleErrorMessageAction` gets the same
 * object on a click. A new kind of action therefore has to be added to both functions. Settings
 * and sign-in work through the jotai store and navigation, compacting through the app shell.
 */
import type { ErrorAction, Message } from '@velto/core/index';
import { isUnexplained } from '@velto/core/message-rules';
import { messageInJson } from '@velto/shared/config/llm/error-texts';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { cn } from '@velto/ui';
import { useStore } from 'jotai';
import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { settingsFocusAtom } from '../../../atoms/overlays.ts';
import { sessionAtomFamily } from '../../../atoms/sessions/sessions.ts';
import { connectionWizardAtom } from '../../../atoms/shell.ts';
import { useOptionalAppShellContext } from '../../../context/AppShellContext.tsx';
import { dispatchFocusInputEvent } from '../../../lib/focus/focus-input.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { takeFirstClick } from '../../../lib/take-first-click.ts';
import { Button } from '../../ui/button.tsx';

export interface HandleErrorMessageActionOptions {
  sessionId?: string;
  onOpenUrl?: (url: string) => void;
  onOpenSettings?: () => void;
  onReauthenticate?: () => void;
  onRetryFocus?: (target: { sessionId?: string }) => void;
  /**
   * Sends again. Whether it is given also decides if a retry button is shown at all.
   */
  onRetry?: () => void;
  /** Shortens the conversation, where it has grown too long for the model. */
  onCompact?: () => void;
}

/** Agents also offer commands that only a terminal could run; a button that does nothing would mislead. */
function canRunErrorMessageAction(
  { action, command, url }: ErrorAction,
  { onOpenUrl, onCompact, onRetry }: HandleErrorMessageActionOptions,
) {
  // An action without a URL gets no button, even where URLs can be opened.
  if (action === 'open_url') return Boolean(url && onOpenUrl);
  // Without it the error stands in a record that has no input either.
  if (action === 'retry') return Boolean(onRetry);
  if (command === '/compact') return Boolean(onCompact);
  // Whatever is left is refused, such as a "/workspace" command without an action. These two are
  // accepted without a look at the handlers, so who draws the buttons has to pass them, as
  // `ErrorMessage` does.
  return action === 'settings' || action === 'reauth';
}

/** Runs a button of an error message. Without a way to send again, a retry leads the user to the input. */
export function handleErrorMessageAction(
  { action, command, url }: ErrorAction,
  options: HandleErrorMessageActionOptions = {},
): void {
  const { sessionId, onOpenUrl, onOpenSettings, onRetry, onRetryFocus = dispatchFocusInputEvent } = options;
  // The checks do not exclude one another: an action "settings" that also carries the command
  // "/compact" would do both.
  if (action === 'open_url' && url) onOpenUrl?.(url);
  if (command === '/compact') options.onCompact?.();
  if (action === 'settings') onOpenSettings?.();
  // Without a way to sign in directly, the settings are opened instead.
  if (action === 'reauth') (options.onReauthenticate ?? onOpenSettings)?.();
  // `ErrorMessage` filters out a retry without `onRetry`, so the way to the input serves callers
  // that do not filter.
  if (action === 'retry') (onRetry ?? (() => onRetryFocus({ sessionId })))();
}

const RAW_LENGTH = 200;
/**
 * The dots come on top of the limit: 200 characters stay as they are, while 201 become 200 and
 * three dots.
 */
const shorten = (raw: string) => raw.slice(0, RAW_LENGTH) + (raw.length > RAW_LENGTH ? '...' : '');

/** Detail lines, and the raw error unless one of them holds it already. */
function getTechnicalDetails({ errorDetails = [], errorOriginal }: Message): string[] {
  // Looks for the label "Raw error:" in lines that came with the message; the line added below is
  // labelled "Raw:". With neither details nor a raw error the list is empty, and the button that
  // unfolds it is left out.
  if (!errorOriginal || errorDetails.some((line) => line.includes('Raw error:'))) return errorDetails;
  // Builds a new array, since pushing would change the message and add the line again at the next
  // render.
  return [...errorDetails, `Raw: ${shorten(errorOriginal)}`];
}

interface ErrorMessageProps {
  message: Message;
  sessionId: string;
  onOpenUrl?: (url: string) => void;
  onRetry?: () => void;
}

export function ErrorMessage({ message, sessionId, onOpenUrl, onRetry }: ErrorMessageProps) {
  const { t } = useTranslation();
  const store = useStore();
  const shell = useOptionalAppShellContext();
  // The session is read from the store at the moment of the click, so the component need not
  // subscribe to it. For an unknown session the slug is undefined.
  const onReauthenticate = () =>
    store.set(connectionWizardAtom, {
      kind: 'reauth',
      // A flow's step shows its errors too, and is in no list.
      slug: store.get(sessionAtomFamily(sessionId))?.llmConnection,
    });
  const onOpenSettings = () => {
    // Set before navigating, so that the target is in the store by the time the settings open.
    store.set(settingsFocusAtom, 'ai.connections');
    navigate(routes.view.settings('ai'));
  };
  // Compacting is an ordinary message to this session with the command as its text.
  const onCompact = () => void shell?.onSendMessage(sessionId, '/compact');
  const [isOpen, setOpen] = useState(false);
  const details = getTechnicalDetails(message);
  const options = { sessionId, onOpenUrl, onOpenSettings, onReauthenticate, onRetry, onCompact };
  const actions = (message.errorActions ?? []).filter((action) => canRunErrorMessageAction(action, options));
  // The component's own retry button steps in only if the message brings none, so that there are
  // never two.
  const canRetry = onRetry && !actions.some(({ action }) => action === 'retry');
  // The text may repeat the title, so that prefix is cut: title "Denied" and content "Denied: no
  // key" show "no key" below the title. The raw error appears outside the details just for
  // messages that `isUnexplained` picks, reduced to the message within its JSON where there is
  // one. `takeFirstClick` sits on the row in the capture phase, so it sees a click before the
  // buttons in it do.
  return (
    <div role="alert" className="bg-destructive/5 ring-destructive/20 my-3 rounded-lg px-4 py-3 ring-1 ring-inset">
      <p className="text-destructive-ink font-semibold">
        {message.errorTitle ? translateEngineText(message.errorTitle, message.said) : t('common.error')}
      </p>
      <p className="mt-0.5 text-pretty [overflow-wrap:anywhere] whitespace-break-spaces">
        {translateEngineText(message.content.replace(`${message.errorTitle}: `, ''), message.said)}
      </p>
      {isUnexplained(message) && message.errorOriginal && (
        <p className="text-muted mt-0.5 [overflow-wrap:anywhere]">
          {shorten(messageInJson(message.errorOriginal) ?? message.errorOriginal)}
        </p>
      )}
      <div className="mt-2.5 flex flex-wrap items-center gap-1.5 empty:hidden" onClickCapture={takeFirstClick}>
        {actions.map((action) => (
          <Button
            key={action.key}
            variant="outline"
            size="sm"
            onClick={() => handleErrorMessageAction(action, options)}
          >
            {translateEngineText(action.label, message.said)}
            {action.action === 'open_url' && ' ↗'}
          </Button>
        ))}
        {canRetry && (
          <Button variant="outline" size="sm" onClick={onRetry}>
            {t('common.retry')}
          </Button>
        )}
        {details.length > 0 && (
          <button
            type="button"
            aria-expanded={isOpen}
            className="text-faint hover:text-foreground flex h-7 items-center gap-1 rounded-sm px-1.5 text-sm"
            onClick={() => setOpen(!isOpen)}
          >
            <ChevronRight className={cn('size-3 transition-transform', isOpen && 'rotate-90')} />
            {t(isOpen ? 'chat.hideTechnicalDetails' : 'chat.showTechnicalDetails')}
          </button>
        )}
      </div>
      {isOpen && (
        <ul className="text-muted mt-2 font-mono text-[11.5px] leading-4.5 [overflow-wrap:anywhere]">
          {details.map((line) => (
            <li key={line}>{translateEngineText(line, message.said)}</li>
          ))}
        </ul>
      )}
    </div>
  );
}
