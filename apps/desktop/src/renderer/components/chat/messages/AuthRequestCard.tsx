/*
 * Shows an agent's request for access to a service inside the chat, in one of three forms: a
 * sign-in in the browser, a form for a key, or the outcome once the message is no longer pending.
 * The message decides which form is drawn; the state kept here only covers the time while an
 * attempt or an answer is under way. Cancelling a sign-in and answering the key form both go
 * through respond in AuthRequestCard, which reports failures itself and answers with a plain
 * boolean. The card never marks itself as done: that comes with a new authStatus in the message.
 */
import type { Message } from '@velto/core/index';
import { describeFailure, translateEngineText } from '@velto/shared/i18n/engine-text';
import type { CredentialResponse } from '@velto/shared/protocol/sessions';
import { cn, escapeToLine, ForeignText, Spinner } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { Check, KeyRound, X } from 'lucide-react';
import { memo, useEffect, useRef, useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { findFocusedField, textIn } from '../../../lib/focus/aim.ts';
import { specFromMessage } from '../../credential/credential-form.ts';
import { CredentialForm } from '../../credential/CredentialForm.tsx';
import { CredentialReceivers } from '../../credential/CredentialReceivers.tsx';
import { Button } from '../../ui/button.tsx';
import { toast } from '../../ui/toaster.tsx';
import { failWith } from '../../ui/show-failure.ts';

/** The services as they call themselves; no language changes these names. */
const PROVIDERS: Partial<Record<string, string>> = {
  'oauth-google': 'Google',
  'oauth-slack': 'Slack',
  'oauth-microsoft': 'Microsoft',
};

interface AuthRequestCardProps {
  message: Message;
  sessionId: string;
  /** False once the user's next message follows: the card then only tells how it ended. */
  isInteractive?: boolean;
  /** In place of the client API. Answers whether the agent took it. */
  onRespondToCredential?: (sessionId: string, requestId: string, response: CredentialResponse) => Promise<boolean>;
}

/** Answers whether the agent took it. */
type Respond = (response: CredentialResponse) => Promise<boolean>;

/**
 * The keys are the statuses a request can end with. Outcome looks its status up here without a
 * fallback, so a further status needs an entry before a message may carry it.
 */
const OUTCOMES = {
  completed: { Icon: Check, titleKey: 'auth.titleConnected', look: 'text-success-ink', tint: 'bg-success/8' },
  cancelled: { Icon: X, titleKey: 'auth.titleCancelled', look: 'text-muted', tint: 'bg-fill-1' },
  failed: { Icon: X, titleKey: 'auth.titleFailed', look: 'text-destructive-ink', tint: 'bg-destructive/6' },
} as const;

/**
 * Expects a message that is no longer pending. The account is told only after a success, the error
 * only after a failure. The workspace is left out once the user has written on, when the card
 * shrinks to a short remark.
 */
function Outcome({ message, isInteractive }: { message: Message; isInteractive: boolean }) {
  const { t } = useTranslation();
  const { authStatus, authSourceName: name, authEmail: email, authWorkspace: workspace, authError } = message;
  const { Icon, titleKey, look, tint } = OUTCOMES[authStatus as keyof typeof OUTCOMES];
  return (
    <div
      role="status"
      className={cn('my-3 flex items-start gap-2 rounded-lg px-3 py-2', tint, !isInteractive && 'w-fit select-none')}
    >
      <Icon className={cn('mt-0.5 size-4 shrink-0', look)} strokeWidth={2} />
      <div className="min-w-0 [overflow-wrap:anywhere]">
        <p className={cn('font-medium', look)}>{escapeToLine(t(titleKey, { name }))}</p>
        {authStatus === 'completed' && email && (
          <p className="text-muted">{escapeToLine(t('auth.signedInAs', { email }))}</p>
        )}
        {authStatus === 'completed' && workspace && isInteractive && (
          <p className="text-muted">{escapeToLine(t('auth.workspace', { name: workspace }))}</p>
        )}
        {authStatus === 'failed' && authError && (
          <p className="text-muted">{translateEngineText(authError, message.said)}</p>
        )}
      </div>
    </div>
  );
}

/** Not from who has begun to write, here or elsewhere. */
function mayTakeFocus(card: HTMLElement): boolean {
  // Three cases: with no field focused the card may take the focus; with an empty field it may do
  // so if that field lies in the same chat zone as the card; with any text in the field, or a
  // field elsewhere, it may not.
  const field = findFocusedField();
  if (!field) return true;
  return !textIn(field) && Boolean(card.closest('[data-focus-zone="chat"]')?.contains(field));
}

function Frame({ title, description, children }: { title: string; description?: string; children: ReactNode }) {
  const card = useRef<HTMLElement>(null);
  // Runs once, when the card appears. SignIn draws a Frame in both of its states at the same
  // place, so React keeps the instance and the focus is not taken again when the sign-in starts or
  // ends.
  useEffect(() => {
    // The card and not its field: a sentence must not become a key. Nor stays the focus in the message: a key that is
    // pasted blindly would be sent to the model.
    if (card.current && mayTakeFocus(card.current)) takeFocus(card.current, { preventScroll: true });
  }, []);
  return (
    <section
      ref={card}
      tabIndex={-1}
      data-asks
      aria-label={title}
      className="ring-line-strong my-4 rounded-lg p-4 ring-1 ring-inset"
    >
      <h3 className="flex items-center gap-2 font-semibold">
        <KeyRound className="text-faint size-4" strokeWidth={1.75} />
        {escapeToLine(title)}
      </h3>
      {description && <ForeignText className="text-muted mt-1 block">{description}</ForeignText>}
      {children}
    </section>
  );
}

function SignIn({ message, sessionId, onCancel }: { message: Message; sessionId: string; onCancel: () => void }) {
  const { t } = useTranslation();
  const [isSigningIn, setSigningIn] = useState(false);
  // A ref and not state: signIn reads it after its await, where a state variable would still hold
  // the value from the render in which the attempt began.
  const isCancelled = useRef(false);
  const { authRequestId, authSourceSlug: sourceSlug, authSourceName: name, authRequestType = 'oauth' } = message;
  // 'oauth-slack' gives 'Slack', while a type without an entry, such as plain 'oauth', gives
  // undefined and leads to the general title and button.
  const provider = PROVIDERS[authRequestType];

  const title = provider ? t('auth.titleSignIn', { name, provider }) : `${name} OAuth`;

  // The slug is asserted because signIn checks it first, and the button that starts again appears
  // only after signIn has passed that check.
  const openPage = () => desktopApi().performOAuth({ sourceSlug: sourceSlug!, sessionId, authRequestId });
  const signIn = async () => {
    if (!authRequestId || !sourceSlug) return;
    // Set before the await, so the waiting view replaces the sign-in button and a second click
    // can't start another attempt by it.
    setSigningIn(true);
    try {
      const result = await openPage();
      // An attempt that fails after the user cancelled is what they asked for and gets no message.
      // A success shows nothing here either, since the outcome is drawn when the message changes.
      if (!result.success && !isCancelled.current)
        toast.error(t('auth.signInFailed'), { description: describeFailure(result) ?? t('auth.signInNotStarted') });
    } catch (failure) {
      // This case differs from the one above: the call itself failed, instead of answering that
      // the sign-in did not succeed.
      toast.error(t('auth.signInFailed'), { description: describeFailure(failure) ?? t('auth.browserNotOpened') });
    } finally {
      // Runs after success and failure alike, so the card can't stay in its waiting view after the
      // attempt has ended.
      setSigningIn(false);
    }
  };

  const cancel = () => {
    // Must come before onCancel: the attempt may end because of the cancelling, and by then the
    // ref has to be set.
    isCancelled.current = true;
    onCancel();
  };
  if (isSigningIn) {
    return (
      <Frame title={t('auth.signingIn', { name })}>
        <p role="status" className="text-muted mt-2 flex items-center gap-2">
          <Spinner />
          {t('auth.completeInBrowser')}
        </p>
        {/* Nobody tells us of a page that was closed. The first attempt ends as this one does. */}
        <div className="mt-3 flex gap-2">
          <Button size="sm" variant="outline" onClick={() => void openPage()}>
            {t('onboarding.credentials.startAgain')}
          </Button>
          <Button size="sm" variant="ghost" onClick={cancel}>
            {t('common.cancel')}
          </Button>
        </div>
      </Frame>
    );
  }
  return (
    <Frame title={title} description={message.authDescription}>
      <CredentialReceivers spec={specFromMessage(message)} />
      <div className="no-hasty-clicks mt-3 flex gap-2">
        <Button size="sm" data-tutorial="oauth-sign-in-button" onClick={() => void signIn()}>
          {t('auth.signInWith', { provider: provider ?? 'OAuth' })}
        </Button>
        <Button size="sm" variant="ghost" onClick={cancel}>
          {t('common.cancel')}
        </Button>
      </div>
    </Frame>
  );
}

function EnterCredential({ message, respond }: { message: Message; respond: Respond }) {
  const { t } = useTranslation();
  const [isSent, setSent] = useState(false);
  const send = (response: CredentialResponse) => {
    // Locks the form at once, before the answer is on its way, so the same key can't be sent
    // twice. The boolean from respond then decides: true keeps it locked until the message
    // changes, false unlocks it for another try. There is no catch, because respond turns failures
    // into false.
    setSent(true);
    void respond(response).then(setSent);
  };
  return (
    <Frame title={t('auth.titleCredential', { name: message.authSourceName })} description={message.authDescription}>
      <CredentialForm spec={specFromMessage(message)} disabled={isSent} onResponse={send}>
        {(fields, isComplete, cancel) => (
          <>
            {fields}
            {message.authHint && (
              <ForeignText className="text-faint mt-2 block text-sm">{message.authHint}</ForeignText>
            )}
            <div className="no-hasty-clicks mt-3 flex flex-wrap items-center gap-2">
              <Button type="submit" size="sm" disabled={!isComplete || isSent}>
                {isSent && <Spinner />}
                {t(isSent ? 'auth.saving' : 'common.save')}
              </Button>
              <Button type="button" size="sm" variant="ghost" disabled={isSent} onClick={cancel}>
                {t('common.cancel')}
              </Button>
              <span className="text-faint ml-auto text-sm">{t('auth.encrypted')}</span>
            </div>
          </>
        )}
      </CredentialForm>
    </Frame>
  );
}

/** An agent's request to sign in to a service, or to enter its key; afterwards, how it ended. */
export const AuthRequestCard = memo(function AuthRequestCard(props: AuthRequestCardProps) {
  const { message, sessionId, isInteractive = true } = props;
  const { authRequestId, authRequestType, authStatus = 'pending' } = message;
  const { t } = useTranslation();
  // Answers true only if the agent took the response. A request without an id is not sent at all
  // and is reported like one that nobody waits for any more; a call that throws gets the general
  // failure message. Each of these ends in false, which EnterCredential uses to unlock its form.
  const respond: Respond = async (response) => {
    try {
      const send = props.onRespondToCredential ?? desktopApi().respondToCredential;
      // The await has to stand inside the try, or a rejected call would pass by the catch and
      // reach the callers, which don't handle it.
      if (authRequestId && (await send(sessionId, authRequestId, response))) return true;
      toast.error(t('auth.nobodyWaits'));
    } catch (failure) {
      failWith(t('toast.actionFailed'))(failure);
    }
    return false;
  };
  // The status is checked before the type, so a finished request shows its outcome whichever way
  // it asked. A message without a status counts as pending.
  if (authStatus !== 'pending') return <Outcome message={message} isInteractive={isInteractive} />;
  // A request without a type is treated as one for a key; any type other than 'credential' leads
  // to the browser sign-in.
  if (authRequestType && authRequestType !== 'credential') {
    // A cancelled sign-in is answered with the same kind of response as a cancelled key form, so
    // both end the request through one call. The result is dropped, as respond has already told
    // the user of a failure.
    const cancel = () => void respond({ type: 'credential', cancelled: true });
    return <SignIn message={message} sessionId={sessionId} onCancel={cancel} />;
  }
  return <EnterCredential message={message} respond={respond} />;
});
