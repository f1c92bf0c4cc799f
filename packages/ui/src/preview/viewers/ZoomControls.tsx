/*
 * Draws the buttons that zoom out, reset and zoom in, over the lower right corner of a preview.
 * The scale belongs to the parent: a click only hands the wanted one to `onScale`, and the
 * percentage changes once it comes back as `scale`.
 */
import { Minus, Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { cn } from '../../cn.ts';
import { IconButton } from '../../widgets/IconButton.tsx';

/**
 * A factor, so that a step in and a step out cancel: 1 becomes 1.25, shown as 125%, then 1 again.
 */
export const ZOOM_STEP = 1.25;

interface ZoomControlsProps {
  scale: number;
  onScale: (scale: number) => void;
  className?: string;
}

export function ZoomControls({ scale, onScale, className }: ZoomControlsProps) {
  const { t } = useTranslation();
  return (
    <div
      className={cn(
        'bg-popover ring-line absolute right-4 bottom-3 z-10 flex items-center rounded-md p-0.5 ring-1',
        className,
      )}
    >
      <IconButton
        icon={<Minus />}
        label={t('preview.zoomOut')}
        tooltip={false}
        onClick={() => onScale(scale / ZOOM_STEP)}
      />
      <button
        type="button"
        title={t('common.reset')}
        className="text-muted w-12 text-sm tabular-nums"
        onClick={() => onScale(1)}
      >
        {Math.round(scale * 100)}%
      </button>
      <IconButton
        icon={<Plus />}
        label={t('preview.zoomIn')}
        tooltip={false}
        onClick={() => onScale(scale * ZOOM_STEP)}
      />
    </div>
  );
}
