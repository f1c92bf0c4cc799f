import type { LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import { CircleAlert, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../ui/button.tsx';
import { ConnectionWizard } from './ConnectionWizardDialog.tsx';
import { ContinueButton, StepFormLayout } from './steps/primitives.tsx';

interface ReauthScreenProps {
  connections: LlmConnectionWithStatus[];
  onConnected: () => Promise<void>;
  onReset?: () => void;
}

/** For an installation whose connections have all lost their sign-in. */
export function ReauthScreen({ connections, onConnected, onReset }: ReauthScreenProps) {
  const { t } = useTranslation();
  const [isSigningIn, setSigningIn] = useState(false);
  const connection = connections.find(({ isDefault }) => isDefault) ?? connections[0];
  return (
    <main className="grid h-full place-items-center overflow-y-auto p-6">
      <StepFormLayout
        iconElement={<CircleAlert className="bg-info/12 text-info-ink size-16 rounded-full p-4" strokeWidth={1.5} />}
        title={t('onboarding.reauth.title')}
        description={`${t('onboarding.reauth.expired')} ${t('onboarding.reauth.preserved')}`}
        actions={
          <ContinueButton autoFocus onClick={() => setSigningIn(true)}>
            <RefreshCw />
            {t('onboarding.reauth.title')}
          </ContinueButton>
        }
        footer={
          onReset && (
            <Button variant="ghost" size="sm" onClick={onReset}>
              {t('onboarding.reauth.resetApp')}
            </Button>
          )
        }
      />
      {isSigningIn && (
        <ConnectionWizard connection={connection} onSaved={onConnected} onClose={() => setSigningIn(false)} />
      )}
    </main>
  );
}
