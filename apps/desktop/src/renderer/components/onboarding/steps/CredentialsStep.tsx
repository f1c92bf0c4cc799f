/*
 * Shows the step in which a connection gets its credentials, either as a key form or as a sign-in.
 * The component at the end chooses between the two by method. Both get their progress from outside
 * through `status` and only report what the user does, so the same sign-in screen passes from the
 * start button to waiting, to a code and to a retry as the properties change. The submit buttons
 * sit outside their forms and reach them by form id.
 */
import type { DeviceCodeNotice } from '@velto/shared/protocol/llm-connections';
import { CopyButton, Spinner } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { useRemoteHost } from '../../../hooks/desktop/use-transport-connection-state.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { Button } from '../../ui/button.tsx';
import { showFailure } from '../../ui/show-failure.ts';
import { BackButton, ContinueButton, StepFormLayout } from '../../ui/step-form.tsx';
import { API_KEY_FORM, ApiKeyInput } from '../api-key/ApiKeyInput.tsx';
import { isApiKeyMethod } from '../flow/setup-mapping.ts';
import type { ApiKeyInitialValues, ApiKeySubmitData, ApiSetupMethod, CredentialStatus } from '../records.ts';
import { AUTH_CODE_FORM, OAuthConnect } from './OAuthConnect.tsx';
import { optionForMethod, optionName } from './provider-cards.tsx';

interface CredentialsStepProps {
  apiSetupMethod: ApiSetupMethod;
  status: CredentialStatus;
  errorMessage?: string;
  isWaitingForCode?: boolean;
  copilotDeviceCode?: DeviceCodeNotice;
  /**
   * Its presence turns the key form into an edit, with other titles and with labels for saving and
   * cancelling.
   */
  editInitialValues?: ApiKeyInitialValues;
  onSubmit: (data: ApiKeySubmitData) => void;
  /**
   * If it is missing, the start buttons of the sign-in do nothing.
   */
  onStartOAuth?: () => void;
  onSubmitAuthCode?: (code: string) => void;
  onBack: () => void;
}

function KeyStep({ apiSetupMethod, editInitialValues, onBack, status, errorMessage, onSubmit }: CredentialsStepProps) {
  const { t } = useTranslation();
  return (
    <StepFormLayout
      title={t(editInitialValues ? 'onboarding.credentials.editTitle' : 'onboarding.credentials.keyTitle')}
      actions={
        <>
          <BackButton onClick={onBack}>{editInitialValues && t('common.cancel')}</BackButton>
          <ContinueButton
            form={API_KEY_FORM}
            loading={status === 'validating'}
            loadingText={t('onboarding.connecting')}
          >
            {t(editInitialValues ? 'common.save' : 'onboarding.connect')}
          </ContinueButton>
        </>
      }
    >
      <ApiKeyInput
        providerType={apiSetupMethod === 'pi_api_key' ? 'pi_api_key' : 'anthropic'}
        initialValues={editInitialValues}
        status={status}
        errorMessage={errorMessage}
        onSubmit={onSubmit}
      />
    </StepFormLayout>
  );
}

/** With its address, since the browser may not have opened. */
function DeviceCode({ userCode, verificationUri }: DeviceCodeNotice) {
  const open = (event: React.MouseEvent) => {
    // Without this the link would navigate the app's own window. The address is handed to the
    // desktop API instead.
    event.preventDefault();
    desktopApi().openUrl(verificationUri).catch(showFailure);
  };
  return (
    <div className="bg-paper ring-line mb-4 flex flex-col items-center gap-3 rounded-lg p-5 ring-1 ring-inset">
      <div className="flex items-center gap-2">
        <code className="font-mono text-[28px] leading-9 font-semibold tracking-widest wrap-anywhere select-all">
          {userCode}
        </code>
        <CopyButton text={userCode} />
      </div>
      <a href={verificationUri} className="text-accent-ink text-center wrap-anywhere underline" onClick={open}>
        {verificationUri}
      </a>
    </div>
  );
}

/**
 * Returns a translation key and not the text. The order counts: a device code is announced even if
 * `isWaitingForCode` is set as well, and without either the text speaks of the browser.
 */
function describeSignIn({ apiSetupMethod, isWaitingForCode, copilotDeviceCode }: CredentialsStepProps): string {
  if (apiSetupMethod === 'cursor_cli') return 'onboarding.providerSelect.cursorDesc';
  if (copilotDeviceCode) return 'onboarding.credentials.enterDeviceCode';
  return isWaitingForCode ? 'onboarding.credentials.copyCode' : 'onboarding.credentials.inBrowser';
}

function SignInStep(props: CredentialsStepProps) {
  const { apiSetupMethod, status, isWaitingForCode, copilotDeviceCode, onBack } = props;
  const { t } = useTranslation();
  const server = useRemoteHost();
  // Falsy when there is no remote server or for `cursor_cli`; the filter further down then leaves
  // the description without a trailing space.
  const place = server && apiSetupMethod !== 'cursor_cli' && t('onboarding.keyHintRemote', { server });
  const option = optionForMethod(apiSetupMethod);
  const isBusy = status === 'validating';
  // Takes no argument on purpose: used directly as a click handler, `onStartOAuth` would receive
  // the event, which the wizard's own version would take for a method.
  const start = () => props.onStartOAuth?.();
  // Decides whether starting again is offered. With `validating` and no code form there is a
  // spinner and this button. With the code form the button stays even when the status is idle or
  // `error`, since a new sign-in may be needed. `cursor_cli` has no browser part and never gets
  // it.
  const isInBrowser = apiSetupMethod !== 'cursor_cli' && (isBusy || isWaitingForCode);
  return (
    <StepFormLayout
      icon={option.icon}
      title={optionName(option, t)}
      description={[t(describeSignIn(props)), place].filter(Boolean).join(' ')}
      actions={
        <>
          <BackButton autoFocus onClick={onBack} />
          {isWaitingForCode && (
            <ContinueButton form={AUTH_CODE_FORM} loading={isBusy} loadingText={t('onboarding.connecting')}>
              {t('onboarding.connect')}
            </ContinueButton>
          )}
          {!isWaitingForCode && !isBusy && (
            <ContinueButton autoFocus onClick={start}>
              {t(status === 'error' ? 'common.retry' : 'onboarding.connect')}
            </ContinueButton>
          )}
        </>
      }
      footer={
        isInBrowser && (
          <Button variant="ghost" size="sm" className="-mt-3" onClick={start}>
            {t('onboarding.credentials.startAgain')}
          </Button>
        )
      }
    >
      {copilotDeviceCode && <DeviceCode {...copilotDeviceCode} />}
      {isBusy && !isWaitingForCode && (
        <p role="status" className="text-muted flex items-center justify-center gap-2">
          <Spinner />
          {t(isInBrowser ? 'onboarding.credentials.waiting' : 'onboarding.connecting')}
        </p>
      )}
      <OAuthConnect {...props} onStartOAuth={start} onCancelOAuth={onBack} />
    </StepFormLayout>
  );
}

/**
 * A change of method between the two kinds mounts the other component, so state inside the key
 * form isn't carried over to a sign-in.
 */
export const CredentialsStep = (props: CredentialsStepProps) =>
  isApiKeyMethod(props.apiSetupMethod) ? <KeyStep {...props} /> : <SignInStep {...props} />;
