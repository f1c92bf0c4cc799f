import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useUpdateChecker } from '../../../hooks/desktop/use-update-checker.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { failWith } from '../../ui/show-failure.ts';

const ignore = () => undefined;

/** The new version that the user hasn't sent away, if there is one. */
export function useUpdate() {
  const { t } = useTranslation();
  const { updateInfo: info } = useUpdateChecker();
  const [dismissed, setDismissed] = useState<string | null>();
  const [isInstalling, setInstalling] = useState(false);
  const isAvailable = info?.available === true;
  useEffect(() => {
    if (!isAvailable) return;
    // What was dismissed in the meantime is newer than this answer.
    desktopApi()
      .getDismissedUpdateVersion()
      .then((version) => setDismissed((known) => known ?? version ?? null), ignore);
  }, [isAvailable]);

  const version = info?.latestVersion;
  if (!info?.available || !version || version === dismissed) return null;
  const fail = (error: unknown) => {
    failWith(t('update.installFailed'))(error);
  };
  return {
    version,
    isInstalling,
    isReady: info.downloadState === 'ready',
    isDownloading: info.downloadState === 'downloading',
    progress: Math.min(100, Math.max(0, Math.round(info.downloadProgress || 0))),
    install: () => {
      setInstalling(true);
      // The call also settles when the user keeps the application open, for the sake of something unsaved.
      void desktopApi()
        .installUpdate()
        .catch(fail)
        .finally(() => setInstalling(false));
    },
    dismiss: () => {
      setDismissed(version);
      desktopApi().dismissUpdate(version).catch(ignore);
    },
  };
}
