import { desktopApi } from '../../../lib/desktop-api.ts';
import { showFailure } from '../../ui/show-failure.ts';
import type { OnboardingWizardProps } from '../OnboardingWizard.tsx';
import type { ApiSetupMethod, OnboardingStep } from '../records.ts';
import { saveConnection, type Attempt } from './attempt.ts';
import { connectLocalModel, connectWithKey } from './connect-with-key.ts';
import { gitBashHandlers } from './git-bash.ts';
import { CHOICE_TO_METHOD, isApiKeyMethod } from './setup-mapping.ts';
import { finishClaudeSignIn, signInWithChatGpt, signInWithDeviceCode, startClaudeSignIn } from './sign-in.ts';
import { useWizardState } from './use-wizard-state.ts';

export interface UseOnboardingOptions {
  /** The user has finished, or will set up later. */
  onComplete: () => void;
  /** The user went back from the first step. */
  onDismiss?: () => void;
  onConfigSaved?: () => void;
  initialStep?: OnboardingStep;
  initialApiSetupMethod?: ApiSetupMethod;
  isExistingUser?: boolean;
  /** Without it a new connection is made. */
  editingSlug?: string | null;
}

/** One run of the wizard, which ends in at most one saved connection. Answers the wizard's properties. */
export function useOnboarding(options: UseOnboardingOptions) {
  const { onComplete, onDismiss, onConfigSaved, editingSlug, initialStep = 'welcome' } = options;
  const { state, update, goTo, run, reset } = useWizardState({
    step: initialStep,
    apiSetupMethod: options.initialApiSetupMethod ?? null,
    loginStatus: 'idle',
    credentialStatus: 'idle',
    completionStatus: 'saving',
    isExistingUser: options.isExistingUser ?? false,
  });
  const attempt = (signal: AbortSignal): Attempt => ({ signal, editingSlug, onSaved: onConfigSaved });

  const onStartOAuth = (method = state.apiSetupMethod) => {
    if (!method || isApiKeyMethod(method)) return;
    if (method === 'claude_oauth') run(startClaudeSignIn, { isWaitingForCode: true });
    else if (method === 'cursor_cli') run((signal) => saveConnection(attempt(signal), method));
    else if (method === 'pi_chatgpt_oauth') run((signal) => signInWithChatGpt(attempt(signal)));
    else {
      run((signal, show) => signInWithDeviceCode(attempt(signal), method, (code) => show({ copilotDeviceCode: code })));
    }
  };
  const jumpToCredentials = (apiSetupMethod: ApiSetupMethod) => goTo({ step: 'credentials', apiSetupMethod });
  const keyMethod = state.apiSetupMethod === 'pi_api_key' ? 'pi_api_key' : 'anthropic_api_key';

  const wizard = {
    state,
    isWaitingForCode: state.isWaitingForCode,
    copilotDeviceCode: state.copilotDeviceCode,
    ...gitBashHandlers(update),
    onStartOAuth,
    onSelectProvider(choice) {
      const apiSetupMethod = CHOICE_TO_METHOD[choice];
      goTo({ step: choice === 'local' ? 'local-model' : 'credentials', apiSetupMethod });
      onStartOAuth(apiSetupMethod);
    },
    onSubmitCredential: (data) => run((signal) => connectWithKey(attempt(signal), keyMethod, data)),
    onSubmitLocalModel: (data) => run((signal) => connectLocalModel(attempt(signal), data)),
    onSubmitAuthCode: (code) => run((signal) => finishClaudeSignIn(attempt(signal), code)),
    onBack() {
      // An edit has no other provider to go back to.
      if (state.step === initialStep || editingSlug) onDismiss?.();
      else goTo({ step: state.step === 'git-bash' ? 'welcome' : 'provider-select' });
    },
    // If it can't be noted, the wizard only comes again at the next start.
    onSkipSetup: () => void desktopApi().deferSetup().catch(showFailure).finally(onComplete),
    onFinish: onComplete,
  } satisfies OnboardingWizardProps;
  return { ...wizard, jumpToCredentials, reset };
}
