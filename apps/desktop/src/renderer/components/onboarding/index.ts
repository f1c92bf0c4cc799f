// Records only: the screens are loaded when they are first shown.
export type * from './records.ts';
export type {
  ApiSetupMethod as ApiSetupMethodType,
  CredentialStatus as CredentialStatusType,
  OnboardingState as OnboardingStateType,
  OnboardingStep as OnboardingStepType,
} from './records.ts';
