/*
 * Registers the screens of the first start in the playground: a flow to click through, the wizard
 * held at a chosen state, and steps drawn by themselves. An element of the exported list pairs a
 * component with its metadata and, where needed, its starting props, controls, variants and
 * handlers. The wizard takes its whole state as one prop built by createOnboardingState, while the
 * single steps get plain props. Apart from the choice in APISetupStep, the handlers here are
 * 'log', so pressing a button changes nothing in the props.
 */
import { OnboardingWizard } from '../../../components/onboarding/OnboardingWizard.tsx';
import { APISetupStep } from '../../../components/onboarding/steps/APISetupStep.tsx';
import { CompletionStep } from '../../../components/onboarding/steps/CompletionStep.tsx';
import { CredentialsStep } from '../../../components/onboarding/steps/CredentialsStep.tsx';
import { GitBashWarning } from '../../../components/onboarding/steps/GitBashWarning.tsx';
import { ProviderSelectStep } from '../../../components/onboarding/steps/ProviderSelectStep.tsx';
import { WelcomeStep } from '../../../components/onboarding/steps/WelcomeStep.tsx';
import { entry } from '../../registry/entry.ts';
import { createOnboardingState, OnboardingFlowDemo, SAMPLE_DEVICE_CODE } from './OnboardingFlowDemo.tsx';

/**
 * Supplies the fields that the entries below have in common, spread first so that keys such as
 * layout can follow. The const assertion keeps the category as the literal 'Onboarding' and
 * holdsSecrets as true instead of widening them to string and boolean. The flag therefore also
 * covers steps without a secret field, such as WelcomeStep.
 */
const about = (id: string, name: string, description: string) =>
  ({ id, name, description, category: 'Onboarding', holdsSecrets: true }) as const;

/**
 * For APISetupStep, onSelect drops its first argument and returns { selectedMethod }, named like
 * the sample's prop, which starts at null. The variants of CredentialsStep replace the sample's
 * 'pi_api_key' and set what belongs to that method: 'Device code' needs its status and its code
 * together.
 */
export const entries = [
  entry(OnboardingFlowDemo, {
    ...about('onboarding-flow', 'Flow', 'The first start to click through'),
    layout: 'full',
  }),
  entry(OnboardingWizard, {
    ...about('onboarding-wizard', 'OnboardingWizard', 'Shows the step of its state'),
    layout: 'full',
    controls: { inDialog: false },
    sample: { state: createOnboardingState() },
    variants: {
      'Git Bash': { state: createOnboardingState({ step: 'git-bash' }) },
      'Local model': { state: createOnboardingState({ step: 'local-model' }) },
    },
    events: {
      onContinue: 'log',
      onBack: 'log',
      onFinish: 'log',
      onSelectProvider: 'log',
      onSubmitCredential: 'log',
      onSubmitLocalModel: 'log',
      onStartOAuth: 'log',
      onSubmitAuthCode: 'log',
      onBrowseGitBash: 'log',
      onUseGitBashPath: 'log',
      onRecheckGitBash: 'log',
      onClearError: 'log',
    },
  }),
  entry(WelcomeStep, {
    ...about('welcome-step', 'WelcomeStep', 'Greets the user'),
    controls: { isExistingUser: false, isLoading: false },
    events: { onContinue: 'log' },
  }),
  entry(GitBashWarning, {
    ...about('git-bash-warning', 'GitBashWarning', 'On Windows without a shell'),
    controls: { isRechecking: false, errorMessage: '' },
    sample: { status: { found: false, path: null, platform: 'win32' } },
    events: { onBrowse: 'log', onUsePath: 'log', onRecheck: 'log', onBack: 'log' },
  }),
  entry(ProviderSelectStep, {
    ...about('provider-select-step', 'ProviderSelectStep', 'The ways to a model'),
    events: { onSelect: 'log', onSkip: 'log' },
  }),
  entry(APISetupStep, {
    ...about('api-setup-step', 'APISetupStep', 'The ways to a model, by backend'),
    sample: { selectedMethod: null },
    events: { onSelect: (_, selectedMethod) => ({ selectedMethod }), onContinue: 'log', onBack: 'log' },
  }),
  entry(CredentialsStep, {
    ...about('credentials-step', 'CredentialsStep', 'A key, a pasted code or a device code'),
    controls: { status: { options: ['idle', 'validating', 'error'] }, errorMessage: 'Sign-in failed' },
    sample: { apiSetupMethod: 'pi_api_key' },
    variants: {
      'Pasted code': { apiSetupMethod: 'claude_oauth', isWaitingForCode: true },
      'Device code': {
        apiSetupMethod: 'pi_copilot_oauth',
        status: 'validating',
        copilotDeviceCode: SAMPLE_DEVICE_CODE,
      },
      Failed: { apiSetupMethod: 'pi_chatgpt_oauth', status: 'error' },
    },
    events: { onSubmit: 'log', onBack: 'log', onStartOAuth: 'log', onSubmitAuthCode: 'log' },
  }),
  entry(CompletionStep, {
    ...about('completion-step', 'CompletionStep', 'The last step'),
    controls: { status: { options: ['complete', 'saving'] } },
    events: { onFinish: 'log' },
  }),
];
