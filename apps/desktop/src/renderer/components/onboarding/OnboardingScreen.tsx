import { useOnboarding, type UseOnboardingOptions } from './flow/use-onboarding.ts';
import { OnboardingWizard } from './OnboardingWizard.tsx';

/** The whole window at the first start. */
export function OnboardingScreen(options: UseOnboardingOptions) {
  return <OnboardingWizard {...useOnboarding(options)} />;
}
