/*
 * Runs the real onboarding wizard against local state, with timers in place of any real check or
 * sign-in. The wizard's callbacks either change the step or set `credentialStatus` to
 * 'validating'; from there an effect moves on to 'success' and then to the last step. Each timer
 * is tied to the state that started it, so any change of state cancels it.
 */
import { Fragment, useEffect, useState } from 'react';
import { CHOICE_TO_METHOD } from '../../../components/onboarding/flow/setup-mapping.ts';
import { OnboardingWizard } from '../../../components/onboarding/OnboardingWizard.tsx';
import type { OnboardingState, OnboardingStep } from '../../../components/onboarding/index.ts';
import { Button } from '../../../components/ui/button.tsx';
import { log } from '../log.ts';

export const SAMPLE_DEVICE_CODE = { userCode: 'ABCD-1234', verificationUri: 'https://github.com/login/device' };

/**
 * Overrides are applied last, and whatever they leave out returns to its starting value. Passing
 * only a step therefore also clears the setup method and the credential status.
 */
export const createOnboardingState = (overrides: Partial<OnboardingState> = {}): OnboardingState => ({
  step: 'welcome',
  loginStatus: 'idle',
  credentialStatus: 'idle',
  completionStatus: 'complete',
  apiSetupMethod: null,
  isExistingUser: false,
  gitBashStatus: { found: false, path: null, platform: 'win32' },
  ...overrides,
});

function StepIndicator({ step }: { step: OnboardingStep }) {
  // The third place shows the local model only while that step is open; at all other times it
  // reads Credentials, even after a local setup is done.
  const third = step === 'local-model' ? ['local-model', 'Local Model'] : ['credentials', 'Credentials'];
  const steps = [['welcome', 'Welcome'], ['provider-select', 'Provider'], third, ['complete', 'Done']];
  // A step outside these four gives -1, and then every label is drawn as still to come.
  const current = steps.findIndex(([id]) => id === step);
  return steps.map(([id, label], index) => (
    <Fragment key={id}>
      {index > 0 && <span className="text-ghost">→</span>}
      <span className={index === current ? 'font-semibold' : index < current ? 'text-muted' : 'text-ghost'}>
        {label}
      </span>
    </Fragment>
  ));
}

/** The whole first start, answered by timers. */
export function OnboardingFlowDemo() {
  // React calls the function itself, without arguments, for the first render only.
  const [state, setState] = useState(createOnboardingState);
  const { step, credentialStatus, apiSetupMethod } = state;
  useEffect(() => {
    // Other statuses start no timer, so the demo rests until the user acts.
    if (credentialStatus !== 'validating' && credentialStatus !== 'success') return undefined;
    const isDone = credentialStatus === 'success';
    // Success is a stop on the way: an API key goes from validating to success after 1200 ms and
    // to the last step 600 ms later. That last state is built anew, so its status is 'idle' and
    // the effect ends there.
    const next = createOnboardingState(isDone ? { step: 'complete' } : { ...state, credentialStatus: 'success' });
    // Signing in takes 1500 ms; an API key and a local model take 1200.
    const isSignIn = state.step === 'credentials' && state.apiSetupMethod !== 'pi_api_key';
    const checkMs = isSignIn ? 1500 : 1200;
    const timer = setTimeout(() => setState(next), isDone ? 600 : checkMs);
    // Without this, pressing Restart during a check would be undone when the old timer fired with
    // its stored `next`.
    return () => clearTimeout(timer);
  }, [state, credentialStatus]);
  const restart = () => setState(createOnboardingState());
  const toProviders = () => setState(createOnboardingState({ step: 'provider-select' }));
  const simulate = () => setState({ ...state, credentialStatus: 'validating' });
  // The device code disappears as soon as the check succeeds.
  const showsCode = apiSetupMethod === 'pi_copilot_oauth' && credentialStatus === 'validating';
  return (
    <div className="flex size-full flex-col">
      <div className="border-line flex items-center gap-2 border-b px-4 py-1.5">
        <StepIndicator step={step} />
        <Button variant="ghost" size="sm" className="ml-auto" onClick={restart}>
          Restart
        </Button>
      </div>
      <OnboardingWizard
        state={state}
        copilotDeviceCode={showsCode ? SAMPLE_DEVICE_CODE : undefined}
        onSelectProvider={(choice) =>
          setState({
            ...state,
            step: choice === 'local' ? 'local-model' : 'credentials',
            apiSetupMethod: CHOICE_TO_METHOD[choice],
          })
        }
        onContinue={toProviders}
        onBack={toProviders}
        onRecheckGitBash={toProviders}
        onUseGitBashPath={toProviders}
        onClearError={toProviders}
        onBrowseGitBash={async () => null}
        onSubmitCredential={simulate}
        onSubmitLocalModel={simulate}
        onSubmitAuthCode={simulate}
        onStartOAuth={simulate}
        onSkipSetup={() => {
          // `log` returns a function, so the second pair of parentheses is what writes the
          // message.
          log('Setup deferred — dismissing onboarding')();
          restart();
        }}
        onFinish={restart}
      />
    </div>
  );
}
