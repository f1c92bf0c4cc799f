/*
 * Holds the state of the connection wizard and turns the actions of its screens into step changes
 * or attempts to connect. Attempts go through `run`, which hands each one an AbortSignal and
 * writes its progress, outcome or failure back into the state. Navigation between screens goes
 * through `goTo`, which also aborts the attempt still running, so a late result can't move a user
 * who has gone elsewhere. The check for the shell stands beside this and merges its findings with
 * plain `update`. The hook at the end joins these parts and returns an object shaped like the
 * wizard's properties.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import type { DeviceCodeNotice } from '@velto/shared/protocol/llm-connections';
import { useEffect, useRef, useState } from 'react';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { throwIfRefused } from '../../../lib/throw-if-refused.ts';
import { showFailure } from '../../ui/show-failure.ts';
import type { OnboardingWizardProps } from '../OnboardingWizard.tsx';
import type { ApiSetupMethod, OnboardingState, OnboardingStep } from '../records.ts';
import { saveConnection, type Attempt } from './attempt.ts';
import { connectLocalModel, connectWithKey } from './connect-with-key.ts';
import { CHOICE_TO_METHOD, isApiKeyMethod } from './setup-mapping.ts';
import { finishClaudeSignIn, signInWithChatGpt, signInWithDeviceCode, startClaudeSignIn } from './sign-in.ts';

interface WizardState extends OnboardingState {
  isWaitingForCode?: boolean;
  copilotDeviceCode?: DeviceCodeNotice;
}

type Changes = Partial<WizardState>;

/**
 * Spread first in `goTo` and `run`, so that an old error or device code disappears while the keys
 * after it still win. The `undefined` entries are needed because `update` merges: a key left out
 * would keep its old value.
 */
const AT_REST: Changes = { credentialStatus: 'idle', errorMessage: undefined, copilotDeviceCode: undefined };
const CONNECTED: Changes = { step: 'complete', credentialStatus: 'success', completionStatus: 'complete' };

/** The wizard's state, which only the newest attempt may change: a sign-in that was left can end minutes later. */
function useWizardState(initial: WizardState) {
  const [state, setState] = useState(initial);
  const running = useRef<AbortController>(undefined);
  // The ref is read at unmount and not at mount, so the newest controller is the one aborted.
  useEffect(() => () => running.current?.abort(), []);
  const update = (changes: Changes) => setState((known) => ({ ...known, ...changes }));

  /** Gives up what runs. */
  const goTo = (changes: Changes) => {
    running.current?.abort();
    update({ ...AT_REST, isWaitingForCode: false, ...changes });
  };

  // `show` keeps the signal of its own attempt, so when a second call aborts the first, whatever
  // the first reports later is dropped. `isWaitingForCode` is left as it was, which keeps the code
  // form on screen while a pasted code is checked and also after that has failed.
  const run = (work: (signal: AbortSignal, show: (changes: Changes) => void) => Promise<void>, outcome = CONNECTED) => {
    running.current?.abort();
    running.current = new AbortController();
    const { signal } = running.current;
    const show = (changes: Changes) => void (signal.aborted || update(changes));
    show({ ...AT_REST, credentialStatus: 'validating' });
    work(signal, show).then(
      () => show({ ...AT_REST, ...outcome }),
      (failure: unknown) => {
        const errorMessage = describeFailure(failure) ?? i18n.t('onboarding.connectFailed');
        show({ ...AT_REST, credentialStatus: 'error', errorMessage });
      },
    );
  };

  const reset = () => {
    // Replaces the state instead of merging, so keys that `initial` lacks, such as
    // `gitBashStatus`, are gone as well.
    running.current?.abort();
    setState(initial);
  };
  return { state, update, goTo, run, reset };
}

/** On Windows agents need a shell that the system doesn't bring along. Everywhere else the check passes. */
function gitBashHandlers(update: (changes: Partial<OnboardingState>) => void) {
  const check = async (flag: 'isCheckingGitBash' | 'isRecheckingGitBash') => {
    update({ [flag]: true });
    // A check that fails must not lock anybody out.
    const gitBashStatus = await desktopApi()
      .checkGitBash()
      .catch(() => undefined);
    // Only a definite `found: false` leads to the shell step. A failed check gives an undefined
    // status and goes on to `provider-select`.
    update({ [flag]: false, gitBashStatus, step: gitBashStatus?.found === false ? 'git-bash' : 'provider-select' });
  };
  const storePath = async (path: string) => {
    // Comes before the step change, so a throw leaves the user on this step, where
    // `onUseGitBashPath` puts the reason into `errorMessage`.
    throwIfRefused(await desktopApi().setGitBashPath(path), 'onboarding.errors.saveFailed');
    update({ step: 'provider-select', errorMessage: undefined });
  };
  return {
    onContinue: () => void check('isCheckingGitBash'),
    onRecheckGitBash: () => void check('isRecheckingGitBash'),
    onBrowseGitBash: () =>
      desktopApi()
        .browseGitBash()
        .catch((error: unknown) => {
          showFailure(error);
          // Null counts as nothing picked, so the caller keeps its state.
          return null;
        }),
    onUseGitBashPath: (path: string) =>
      void storePath(path).catch((error: unknown) => update({ errorMessage: describeFailure(error) })),
    onClearError: () => update({ errorMessage: undefined }),
  };
}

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
  // Built anew for each run, because every attempt has to carry the signal of its own controller.
  const attempt = (signal: AbortSignal): Attempt => ({ signal, editingSlug, onSaved: onConfigSaved });

  const onStartOAuth = (method = state.apiSetupMethod) => {
    // Key methods need a filled form first, so nothing starts for them until `onSubmitCredential`.
    if (!method || isApiKeyMethod(method)) return;
    // The first half of two runs. Its outcome replaces `CONNECTED`, so the step stays, the status
    // returns to idle and the code form opens; `onSubmitAuthCode` starts the second half.
    if (method === 'claude_oauth') run(startClaudeSignIn, { isWaitingForCode: true });
    else if (method === 'cursor_cli') run((signal) => saveConnection(attempt(signal), method));
    else if (method === 'pi_chatgpt_oauth') run((signal) => signInWithChatGpt(attempt(signal)));
    else {
      // The code is shown while the attempt is still running, since the user has to enter it
      // before the promise can settle.
      run((signal, show) => signInWithDeviceCode(attempt(signal), method, (code) => show({ copilotDeviceCode: code })));
    }
  };
  // Opens the step without starting a sign-in, unlike `onSelectProvider`.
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
      // Has to come before the sign-in starts, because `goTo` aborts whatever is running. The
      // method is then passed on explicitly, as `state` in this closure still holds the one from
      // before the choice.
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
