/*
 * Draws the icon button that opens an enlarged view and leaves what opens to the caller's
 * `onClick`. It starts transparent and also appears on keyboard focus, so the pointer is not the
 * only way to find it.
 */
import { cn, IconButton } from '@velto/ui';
import { Maximize2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';

/** Shows while the pointer is over the `group/block` around it. */
export function FullscreenButton({ onClick, className }: { onClick: () => void; className?: string }) {
  const { t } = useTranslation();
  return (
    <IconButton
      data-touch-reveal
      icon={<Maximize2 />}
      label={t('table.viewFullscreen')}
      className={cn(
        'opacity-0 transition-opacity group-hover/block:opacity-100 focus-visible:opacity-100 [&>svg]:size-3.5',
        className,
      )}
      onClick={onClick}
    />
  );
}
