import { VeltoMark } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { ConnectionForm } from './ConnectionForm.tsx';

/** Asks for what an agent needs to work, on a machine that has no connection to a model yet. */
export function ApiKeyScreen({ onConnected }: { onConnected: () => Promise<void> }) {
  const { t } = useTranslation();
  return (
    <main className="flex h-full overflow-y-auto p-6">
      <div className="m-auto flex w-full max-w-[380px] flex-col pb-[8vh]">
        <VeltoMark className="size-8" />
        <h1 className="mt-6 text-xl font-semibold tracking-[-0.015em]">{t('onboarding.title')}</h1>
        <p className="text-muted mt-1.5 mb-7 text-md text-pretty">{t('onboarding.description')}</p>
        <ConnectionForm onConnected={onConnected} />
      </div>
    </main>
  );
}
