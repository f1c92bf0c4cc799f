/*
 * Shows a pill near the lower left corner while useUpdate reports an update: a status text until
 * it is ready, then a button that restarts into it. State and actions come from that hook, so
 * nothing is kept here.
 */
import { IconButton } from '@velto/ui';
import { Download, RotateCw, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useUpdate } from '../../../app-shell/banners/use-update.ts';
import { Button } from '../../../ui/button.tsx';
import { Pill } from './Pill.tsx';

/** The shell has a banner for it, which the canvas covers. */
export function AirUpdateChip() {
  const { t } = useTranslation();
  const update = useUpdate();
  if (!update) return null;
  const { version, progress, isReady, isDownloading, isInstalling } = update;
  // Shown only while isReady is false; anything but a running download reads as available.
  const waiting = isDownloading ? t('update.downloadingDesc', { progress }) : t('update.availableTitle');
  // With Tailwind's default spacing the corner pill takes up 12 to 52 px from the bottom, so
  // bottom-16, at 64 px, clears it.
  return (
    <Pill role="group" aria-label={t('update.availableDesc', { version })} className="absolute bottom-16 left-3 z-10">
      {isReady ? (
        <Button
          variant="ghost"
          size="sm"
          className="text-accent-ink px-2"
          disabled={isInstalling}
          onClick={update.install}
        >
          <RotateCw className={isInstalling ? 'animate-spin' : undefined} />
          {t('update.restartToUpdate')}
        </Button>
      ) : (
        <span
          className="text-muted flex items-center gap-2 px-2 text-sm"
          title={t('update.availableDesc', { version })}
        >
          <Download className="size-3.5" />
          {waiting}
        </span>
      )}
      <IconButton icon={<X />} label={t('common.dismiss')} tooltip={false} onClick={update.dismiss} />
    </Pill>
  );
}
