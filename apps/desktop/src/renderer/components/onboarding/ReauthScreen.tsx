import { isAnthropicProvider, type LlmConnectionWithStatus } from '@velto/shared/config/llm-connections';
import { CircleAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button } from '../ui/button.tsx';
import { ConnectionForm } from './ConnectionForm.tsx';

interface ReauthScreenProps {
  connections: LlmConnectionWithStatus[];
  onConnected: () => Promise<void>;
  onReset?: () => void;
}

/** For an installation whose connections have all lost their sign-in. */
export function ReauthScreen({ connections, onConnected, onReset }: ReauthScreenProps) {
  const { t } = useTranslation();
  const connection = connections.find(
    ({ providerType, authType }) => isAnthropicProvider(providerType) && authType.startsWith('api_key'),
  );
  return (
    <main className="flex h-full overflow-y-auto p-6">
      <div className="m-auto flex w-full max-w-[380px] flex-col pb-[8vh]">
        <CircleAlert className="text-muted size-8" strokeWidth={1.5} />
        <h1 className="mt-6 text-xl font-semibold tracking-[-0.015em]">{t('onboarding.reauth.title')}</h1>
        <p className="text-muted text-md mt-1.5 mb-7 text-pretty">
          {t('onboarding.reauth.expired')} {t('onboarding.reauth.preserved')}
        </p>
        <ConnectionForm connection={connection} onConnected={onConnected} />
        {onReset && (
          <Button variant="ghost" size="sm" className="mt-3" onClick={onReset}>
            {t('onboarding.reauth.resetApp')}
          </Button>
        )}
      </div>
    </main>
  );
}
