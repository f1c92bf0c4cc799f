/*
 * Stands in for content that is still loading or failed to load: a spinner in the first case, the
 * translated error with a retry button in the second. An empty `error` counts as still loading.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { Spinner } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/button.tsx';

export function LoadState({ error, onRetry }: { error?: string; onRetry?: () => void }) {
  const { t } = useTranslation();
  // The spinner's fade-in waits 0.25 seconds, and `backwards` holds its first frame until then, so
  // a load that takes 0.2 seconds shows none.
  return (
    <div className="m-auto flex flex-col items-center gap-3 p-8 text-center">
      {error ? (
        <>
          <p className="font-medium">{t('chat.loadFailed')}</p>
          <p className="text-muted max-w-md [overflow-wrap:anywhere]">{translateEngineText(error)}</p>
          <Button variant="outline" onClick={onRetry}>
            {t('common.retry')}
          </Button>
        </>
      ) : (
        // Most sessions are there at once; a spinner for a few frames would only flicker.
        <Spinner className="text-ghost size-5 animate-[turn_0.9s_steps(15)_infinite,fade-in_0.3s_0.25s_backwards]" />
      )}
    </div>
  );
}
