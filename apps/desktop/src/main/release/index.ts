import { join } from 'node:path';
import { CONFIG_DIR } from '@velto/shared/utils/paths';
import { APP_FOLDER, isPackaged, PROJECT_ROOT } from '../host/paths.ts';
import { InstalledVersions } from './installed-versions.ts';
import { readReleaseRecord, type ReleaseRecord } from './release-record.ts';

/** The release that runs; none in a run from the sources. */
export const RELEASE: ReleaseRecord | undefined = isPackaged ? readReleaseRecord(PROJECT_ROOT) : undefined;
export const installedVersions: InstalledVersions = new InstalledVersions(CONFIG_DIR);

/** For links and restarts. A release names its launcher: a version's own folder would outlive the next update. */
export function startCommand(): string[] {
  const launcher = RELEASE && process.env['VELTO_LAUNCHER'];
  return launcher ? (JSON.parse(launcher) as string[]) : [process.execPath, join(APP_FOLDER, 'src/main/index.js')];
}

/** Without this the launcher takes the version before at the next start. */
export function confirmStart(): void {
  if (RELEASE) installedVersions.clearStartNote(RELEASE.version);
}
