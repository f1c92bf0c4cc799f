/*
 * Opening screen of the set-up, without state of its own: one flag picks the texts for a new or an
 * existing user, the other makes the button a busy one, and a click calls onContinue.
 */
import { VeltoMark } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { ContinueButton, StepFormLayout } from '../../ui/step-form.tsx';

interface WelcomeStepProps {
  onContinue: () => void;
  isExistingUser?: boolean;
  isLoading?: boolean;
}

/**
 * Without isExistingUser the texts for a new user show.
 */
export function WelcomeStep({ onContinue, isExistingUser, isLoading }: WelcomeStepProps) {
  const { t } = useTranslation();
  return (
    <StepFormLayout
      iconElement={<VeltoMark className="size-16" />}
      title={t(isExistingUser ? 'onboarding.welcome.updateTitle' : 'onboarding.welcome.title')}
      description={t(isExistingUser ? 'onboarding.welcome.updateDescription' : 'onboarding.welcome.description')}
      actions={
        <ContinueButton autoFocus loading={isLoading} loadingText={t('common.checking')} onClick={onContinue}>
          {t(isExistingUser ? 'common.continue' : 'onboarding.welcome.getStarted')}
        </ContinueButton>
      }
    />
  );
}
