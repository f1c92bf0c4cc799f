/*
 * Shows a spinner without any button while the connection is being saved, so the wizard can't be
 * finished too early. Once the status is `complete`, the closing screen puts the focus on its
 * button, and Enter calls `onFinish`.
 */
import { Spinner, VeltoMark } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { ContinueButton, StepFormLayout } from '../../ui/step-form.tsx';

export function CompletionStep({ status, onFinish }: { status: 'saving' | 'complete'; onFinish: () => void }) {
  const { t } = useTranslation();
  if (status === 'saving') return <StepFormLayout iconElement={<Spinner />} title={t('onboarding.connecting')} />;
  return (
    <StepFormLayout
      iconElement={<VeltoMark className="size-16" />}
      title={t('onboarding.completion.allSet')}
      description={t('onboarding.completion.startChat')}
      actions={
        <ContinueButton autoFocus onClick={onFinish}>
          {t('onboarding.welcome.getStarted')}
        </ContinueButton>
      }
    />
  );
}
