import type { LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import { CircleAlert, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../lib/desktop-api.ts';
import { throwIfRefused } from '../../lib/throw-if-refused.ts';
import { Button } from '../ui/button.tsx';
import { BackButton, ContinueButton, StepFormLayout } from '../ui/step-form.tsx';
import { ConnectionWizard } from './ConnectionWizardDialog.tsx';

/** New chats would go on beginning with the one that has lost its sign-in. */
async function makeWorkingOneDefault(): Promise<void> {
  const connections = await desktopApi().listLlmConnectionsWithStatus();
  const working = connections.find(({ isAuthenticated }) => isAuthenticated);
  if (working) throwIfRefused(await desktopApi().setDefaultLlmConnection(working.slug));
}

interface ReauthScreenProps {
  connections: LlmConnectionWithStatus[];
  onConnected: () => Promise<void>;
  onReset?: () => void;
}

/**
 * For an installation whose connections have all lost their sign-in. A subscription that has ended needs another one.
 */
export function ReauthScreen({ connections, onConnected, onReset }: ReauthScreenProps) {
  const { t } = useTranslation();
  const [wizard, setWizard] = useState<'sign-in' | 'add'>();
  const connection = connections.find(({ isDefault }) => isDefault) ?? connections[0];
  return (
    <main className="grid h-full place-items-center overflow-y-auto p-6">
      <StepFormLayout
        iconElement={<CircleAlert className="bg-info/12 text-info-ink size-16 rounded-full p-4" strokeWidth={1.5} />}
        title={t('onboarding.reauth.title')}
        description={`${t('onboarding.reauth.expired')} ${t('onboarding.reauth.preserved')}`}
        actions={
          <>
            <BackButton onClick={() => setWizard('add')}>{t('settings.ai.addConnection')}</BackButton>
            <ContinueButton autoFocus onClick={() => setWizard('sign-in')}>
              <RefreshCw />
              {t('onboarding.reauth.title')}
            </ContinueButton>
          </>
        }
        footer={
          onReset && (
            <Button variant="ghost" size="sm" onClick={onReset}>
              {t('onboarding.reauth.resetApp')}
            </Button>
          )
        }
      />
      {wizard && (
        <ConnectionWizard
          connection={wizard === 'sign-in' ? connection : undefined}
          onSaved={() => makeWorkingOneDefault().finally(onConnected)}
          onClose={() => setWizard(undefined)}
        />
      )}
    </main>
  );
}
