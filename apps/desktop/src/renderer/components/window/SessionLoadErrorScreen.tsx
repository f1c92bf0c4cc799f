/*
 * Draws the error view for sessions that could not be loaded, with a button that calls `onRetry`.
 * It keeps no state of its own: the caller decides when it appears and goes, and `message` is
 * translated anew with each render.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { useTranslation } from 'react-i18next';
import { Button } from '../ui/button.tsx';

export function SessionLoadErrorScreen({ message, onRetry }: { message: string; onRetry: () => void }) {
  const { t } = useTranslation();
  return (
    <main
      role="alert"
      className="mx-auto flex h-full max-w-md flex-col items-center justify-center gap-3 p-8 text-center"
    >
      <h1 className="text-lg font-semibold">{t('errors.failedToLoadSessions')}</h1>
      <p className="text-muted text-balance">{t('errors.failedToLoadSessionsDesc')}</p>
      <p className="bg-fill-1 ring-line w-full rounded-md px-3 py-2 font-mono text-sm break-all ring-1 ring-inset">
        {translateEngineText(message)}
      </p>
      <Button className="mt-2" onClick={onRetry}>
        {t('errors.retryLoadingSessions')}
      </Button>
    </main>
  );
}
