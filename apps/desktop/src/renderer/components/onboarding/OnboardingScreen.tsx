import { useEffect, useEffectEvent } from 'react';
import { useOnboarding, type UseOnboardingOptions } from './flow/use-onboarding.ts';
import { OnboardingWizard } from './OnboardingWizard.tsx';

/** The whole window at the first start. Once another window has connected it leaves, unless a form is being filled. */
export function OnboardingScreen({ isConnected, ...options }: UseOnboardingOptions & { isConnected: boolean }) {
  const wizard = useOnboarding(options);
  const isNeedless = isConnected && ['welcome', 'provider-select'].includes(wizard.state.step);
  const leave = useEffectEvent(options.onComplete);
  useEffect(() => {
    if (isNeedless) leave();
  }, [isNeedless]);
  return <OnboardingWizard {...wizard} />;
}
