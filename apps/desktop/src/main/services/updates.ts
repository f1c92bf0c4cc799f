import type { UpdateInfo } from '@velto/shared/protocol/host';
import { getAppVersion } from '@velto/shared/version';

/** The state of the application's updates. A run from source has no update feed, so it stays "idle". */
export function getUpdateInfo(): UpdateInfo {
  return {
    available: false,
    currentVersion: getAppVersion(),
    latestVersion: null,
    downloadState: 'idle',
    downloadProgress: 0,
  };
}

export function installUpdate(): void {
  throw new Error('No update ready to install');
}
