import { describeFailure } from '@velto/shared/i18n/engine-text';
import type { UpdateInfo } from '@velto/shared/protocol/host';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { toast } from '../../ui/toaster.tsx';

const ignore = () => undefined;

/** The new version that the user hasn't sent away, if there is one. */
export function useUpdate() {
  const { t } = useTranslation();
  const [info, setInfo] = useState<UpdateInfo>();
  const [dismissed, setDismissed] = useState<string | null>();
  const [isInstalling, setInstalling] = useState(false);
  useEffect(() => {
    const api = desktopApi();
    // What was pushed or dismissed in the meantime is newer than these answers.
    api.getUpdateInfo().then((first) => setInfo((known) => known ?? first), ignore);
    api.getDismissedUpdateVersion().then((version) => setDismissed((known) => known ?? version), ignore);
    const stopVersions = api.onUpdateAvailable(setInfo);
    const stopProgress = api.onUpdateDownloadProgress((downloadProgress) => setInfo((known) => known && { ...known, downloadProgress }));
    return () => {
      stopVersions();
      stopProgress();
    };
  }, []);

  const version = info?.latestVersion;
  if (!info?.available || !version || version === dismissed) return null;
  const fail = (error: unknown) => {
    setInstalling(false);
    toast.error(t('update.installFailed'), { description: describeFailure(error) });
  };
  return {
    version,
    isInstalling,
    isReady: info.downloadState === 'ready',
    isDownloading: info.downloadState === 'downloading',
    progress: Math.min(100, Math.max(0, Math.round(info.downloadProgress || 0))),
    install: () => {
      setInstalling(true);
      desktopApi().installUpdate().catch(fail);
    },
    dismiss: () => {
      setDismissed(version);
      desktopApi().dismissUpdate(version).catch(ignore);
    },
  };
}
