import type { DeviceCodeNotice } from '@velto/shared/protocol/llm-connections';
import { cn } from '@velto/ui';
import { noteTyping } from '../../lib/typed-forms.ts';
import type {
  ApiKeyInitialValues,
  ApiKeySubmitData,
  ApiSetupMethod,
  LocalModelSubmitData,
  OnboardingState,
  ProviderChoice,
} from './records.ts';
import { CompletionStep } from './steps/CompletionStep.tsx';
import { CredentialsStep } from './steps/CredentialsStep.tsx';
import { GitBashWarning } from './steps/GitBashWarning.tsx';
import { LocalModelStep } from './steps/LocalModelStep.tsx';
import { ProviderSelectStep } from './steps/ProviderSelectStep.tsx';
import { WelcomeStep } from './steps/WelcomeStep.tsx';

export interface OnboardingWizardProps {
  state: OnboardingState;
  isWaitingForCode?: boolean;
  copilotDeviceCode?: DeviceCodeNotice;
  editInitialValues?: ApiKeyInitialValues;
  /** As the content of its owner's card, not as a whole window. */
  inDialog?: boolean;
  onContinue: () => void;
  onBack: () => void;
  onFinish: () => void;
  onSelectProvider: (choice: ProviderChoice) => void;
  onSkipSetup?: () => void;
  onSubmitCredential: (data: ApiKeySubmitData) => void;
  onSubmitLocalModel: (data: LocalModelSubmitData) => void;
  onStartOAuth: (method?: ApiSetupMethod) => void;
  onSubmitAuthCode: (code: string) => void;
  onBrowseGitBash: () => Promise<string | null>;
  onUseGitBashPath: (path: string) => void;
  onRecheckGitBash: () => void;
  onClearError: () => void;
}

function CurrentStep({ state, ...props }: OnboardingWizardProps) {
  const { step, apiSetupMethod, gitBashStatus, credentialStatus: status, errorMessage } = state;
  const form = { status, errorMessage, onBack: props.onBack };
  switch (step) {
    case 'welcome':
      return <WelcomeStep {...state} isLoading={state.isCheckingGitBash} onContinue={props.onContinue} />;
    case 'git-bash':
      if (!gitBashStatus) return null;
      return (
        <GitBashWarning
          {...form}
          status={gitBashStatus}
          isRechecking={state.isRecheckingGitBash}
          onBrowse={props.onBrowseGitBash}
          onUsePath={props.onUseGitBashPath}
          onRecheck={props.onRecheckGitBash}
          onClearError={props.onClearError}
        />
      );
    case 'provider-select':
      return <ProviderSelectStep onSelect={props.onSelectProvider} onSkip={props.onSkipSetup} />;
    case 'local-model':
      return <LocalModelStep {...form} onSubmit={props.onSubmitLocalModel} />;
    case 'credentials':
      if (!apiSetupMethod) return null;
      return (
        <CredentialsStep {...props} {...form} apiSetupMethod={apiSetupMethod} onSubmit={props.onSubmitCredential} />
      );
    case 'complete':
      return <CompletionStep status={state.completionStatus} onFinish={props.onFinish} />;
  }
}

export function OnboardingWizard(props: OnboardingWizardProps) {
  const Frame = props.inDialog ? 'div' : 'main';
  return (
    <Frame
      className={cn('flex overflow-y-auto p-6', props.inDialog ? 'max-h-[min(640px,100dvh-32px)]' : 'h-full')}
      onInput={noteTyping}
    >
      <div className="m-auto flex w-full justify-center">
        <CurrentStep {...props} />
      </div>
    </Frame>
  );
}
