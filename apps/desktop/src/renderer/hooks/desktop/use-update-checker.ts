/*
 * Follows the application's update and tells the user about it in toasts. `useUpdateChecker` holds
 * the latest record for display, `useUpdateAnnouncement` builds on it to offer a ready version,
 * and `checkForUpdates` answers a direct request. Both offers go through `announce`, whose button
 * starts `installUpdate`. Dismissals are stored by the host and respected only by the automatic
 * offer.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { UpdateInfo } from '@velto/shared/protocol/host';
import { useEffect, useRef, useState } from 'react';
import { toast } from '../../components/ui/toaster.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';

/**
 * Shared by the offer and by `installUpdate`, which uses it to take the offer away.
 */
const UPDATE_TOAST_ID = 'update-available';

const readyVersionOf = ({ available, downloadState, latestVersion }: UpdateInfo): string | null =>
  available && downloadState === 'ready' ? latestVersion : null;

function tellFailure(title: string, failure: unknown): void {
  console.error('[useUpdateChecker]', title, failure);
  toast.error(title, { description: describeFailure(failure) });
}

export async function installUpdate(): Promise<void> {
  toast.dismiss(UPDATE_TOAST_ID);
  const id = toast.info(i18n.t('toast.installingUpdate'), { description: i18n.t('toast.appWillRestart') });
  try {
    // A failure is told and not thrown on, so the notice about installing is removed in either
    // case and callers needn't catch.
    await desktopApi().installUpdate();
  } catch (error) {
    tellFailure(i18n.t('toast.failedToInstallUpdate'), error);
  }
  // The user may have called it off, for the sake of something unsaved.
  toast.dismiss(id);
}

function announce(version: string): void {
  toast.info(i18n.t('toast.updateReady', { version }), {
    id: UPDATE_TOAST_ID,
    description: i18n.t('toast.restartToApply'),
    duration: 10_000,
    action: { label: i18n.t('toast.restart'), onClick: () => void installUpdate() },
    // Not when its time is over: nobody may have seen it.
    onDismiss: () => void desktopApi().dismissUpdate(version).catch(reportError),
  });
}

/** Who asks is also told of a version that they have sent away before. */
export async function checkForUpdates(): Promise<UpdateInfo | undefined> {
  try {
    const info = await desktopApi().checkForUpdates();
    const version = readyVersionOf(info);
    // The order matters: a failed download is told first, then a ready version, then the lack of a
    // feed, and last that all is up to date. An update that is available but not ready yet matches
    // none of these and brings no toast.
    if (info.downloadState === 'error') tellFailure(i18n.t('toast.failedToCheckUpdates'), info.error);
    else if (version) announce(version);
    else if (info.latestVersion === null) toast.info(i18n.t('toast.noUpdateFeed'));
    else if (!info.available) {
      const description = i18n.t('toast.versionIsLatest', { version: info.currentVersion });
      toast.success(i18n.t('toast.upToDate'), { description, duration: 3000 });
    }
    return info;
  } catch (error) {
    tellFailure(i18n.t('toast.failedToCheckUpdates'), error);
    // Callers get `undefined` instead of a rejection, since the failure has been shown already.
    return undefined;
  }
}

/** Follows the application's update, for whatever shows it. */
export function useUpdateChecker() {
  const [updateInfo, setUpdateInfo] = useState<UpdateInfo | null>(null);
  useEffect(() => {
    const api = desktopApi();
    if (!api.isChannelAvailable(RPC_CHANNELS.update.GET_INFO)) return undefined;
    // A record pushed while this request was under way is newer, so the answer fills in only if
    // there is none.
    api.getUpdateInfo().then((first) => setUpdateInfo((pushed) => pushed ?? first), reportError);
    const stopRecords = api.onUpdateAvailable(setUpdateInfo);
    // Progress is merged into a known record; if it comes before the first one, the state stays
    // `null` and the number is dropped.
    const stopProgress = api.onUpdateDownloadProgress((downloadProgress) =>
      setUpdateInfo((info) => info && { ...info, downloadProgress }),
    );
    return () => {
      stopRecords();
      stopProgress();
    };
  }, []);
  return {
    updateInfo,
    updateAvailable: updateInfo?.available ?? false,
    isDownloading: updateInfo?.downloadState === 'downloading',
    isReadyToInstall: updateInfo?.downloadState === 'ready',
    downloadProgress: updateInfo?.downloadProgress ?? 0,
    checkForUpdates: async () => {
      const info = await checkForUpdates();
      // After a failed check the former record stays on display.
      if (info) setUpdateInfo(info);
    },
    installUpdate,
  };
}

/** Once in a window: tells of each version that is ready, unless the user has sent it away. */
export function useUpdateAnnouncement(): void {
  const { updateInfo } = useUpdateChecker();
  const version = updateInfo && readyVersionOf(updateInfo);
  const announced = useRef<string>(undefined);
  useEffect(() => {
    // The effect runs again if a version goes away and comes back, and the ref then prevents a
    // second offer. It is set before the stored dismissal is asked for, so a rerun during that
    // request is stopped as well.
    if (!version || announced.current === version) return;
    announced.current = version;
    desktopApi()
      .getDismissedUpdateVersion()
      .then((dismissed) => dismissed !== version && announce(version), reportError);
  }, [version]);
}
