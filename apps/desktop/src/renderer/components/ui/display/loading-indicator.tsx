import { cn, Spinner } from '@velto/ui';
import { useTranslation } from 'react-i18next';

/** Appears after a moment, so that a quick answer makes nothing flash. */
export function LoadingIndicator({ label, className }: { label?: string; className?: string }) {
  const { t } = useTranslation();
  return (
    <div
      role="status"
      className={cn('text-faint flex animate-[fade-in_200ms_150ms_both] items-center justify-center gap-2', className)}
    >
      <Spinner />
      {label ?? t('common.loading')}
    </div>
  );
}
