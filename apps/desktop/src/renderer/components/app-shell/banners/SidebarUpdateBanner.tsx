/*
 * Tells in the sidebar that a new version is available, being downloaded or ready to install. All
 * state and actions come from useUpdate, which gives null when there is nothing to show. The
 * collapsed sidebar gets a single icon button, the wide one a card with text, a progress bar
 * during the download and a restart button once the update is ready.
 */
import { IconButton } from '@velto/ui';
import { Download, RotateCw, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/button.tsx';
import { useUpdate } from './use-update.ts';

export function SidebarUpdateBanner({ collapsed }: { collapsed?: boolean }) {
  const { t } = useTranslation();
  const update = useUpdate();
  if (!update) return null;
  const { version, progress, isReady, isDownloading, isInstalling } = update;
  const title = t(isReady ? 'update.readyTitle' : 'update.availableTitle');
  // Matters only until the update is ready, since readiness is tested first in the description.
  const waitingKey = isDownloading ? 'update.downloadingDesc' : 'update.availableDesc';
  // Both values are passed for every key, and each text takes the ones it has a place for.
  const description = t(isReady ? 'update.readyDesc' : waitingKey, { version, progress });
  // There is no room for the description here, so the label carries it once a click installs.
  // Before that the label is the title and a click does nothing.
  if (collapsed) {
    return (
      <IconButton
        icon={<Download />}
        label={isReady ? description : title}
        side="right"
        disabled={isInstalling}
        className="relative size-9"
        onClick={isReady ? update.install : undefined}
      >
        <span className="bg-accent absolute top-1.5 right-1.5 size-1.5 rounded-full" />
      </IconButton>
    );
  }
  // The icon follows what comes next: a restart when ready, otherwise the download.
  const Icon = isReady ? RotateCw : Download;
  return (
    <section aria-label={title} className="bg-accent/10 flex shrink-0 flex-col gap-1.5 rounded-lg p-2.5 pt-1">
      <div className="text-accent-ink flex items-center gap-2 font-medium">
        <Icon className="size-3.5 shrink-0" />
        <span className="min-w-0 flex-1 truncate">{title}</span>
        <IconButton
          icon={<X />}
          label={t('common.dismiss')}
          tooltip={false}
          className="-mr-1.5"
          onClick={update.dismiss}
        />
      </div>
      <p className="text-muted -mt-1.5 text-sm">{description}</p>
      {isDownloading && (
        <div role="progressbar" aria-label={title} aria-valuenow={progress} className="bg-fill-3 h-1 rounded-full">
          <div className="bg-accent h-full rounded-full transition-[width]" style={{ width: `${progress}%` }} />
        </div>
      )}
      {isReady && (
        <Button size="sm" className="px-2" disabled={isInstalling} onClick={update.install}>
          <RotateCw className={isInstalling ? 'animate-spin' : undefined} />
          <span className="truncate">{t('update.restartToUpdate')}</span>
        </Button>
      )}
    </section>
  );
}
