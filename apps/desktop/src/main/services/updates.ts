/*
 * Reads a manifest from the feed, decides whether its release is worth offering, and unpacks it
 * into the versions folder. A check ends as soon as that is decided; a download it starts runs on
 * by itself. Both report through one info record, which `#change` replaces and passes to the host.
 * Installing needs the state `ready` and leaves the switch of versions to the restart.
 */
import { rm } from 'node:fs/promises';
import { clearDismissedUpdateVersion, getDismissedUpdateVersion } from '@velto/shared/config/settings';
import type { UpdateInfo } from '@velto/shared/protocol/host';
import type { ReleaseFile } from '@velto/shared/version-manifest';
import { autoUpdateLog, mainLog } from '../logger/index.ts';
import { type InstalledVersions, isNewer } from '../release/installed-versions.ts';
import type { ReleaseRecord } from '../release/release-record.ts';

export const PERIODIC_UPDATE_CHECK_MS = 2 * 60 * 60 * 1000;

interface UpdateHost {
  currentVersion: string;
  /** A run from the sources has none. */
  feed: ReleaseRecord['feed'];
  versions: InstalledVersions;
  onChange(info: UpdateInfo): void;
  onProgress(percent: number): void;
  /** Quits and starts through the launcher, which takes the newest version. */
  restart(): Promise<void>;
}

type LaunchCheckResult =
  | { action: 'none' }
  | { action: 'skipped'; reason: 'dismissed'; version: string }
  | { action: 'ready' | 'downloading'; version: string };

interface CheckOptions {
  autoDownload?: boolean;
  /** By the user, who may want to try once more what has failed to start. */
  isAsked?: boolean;
}

/** Finds a newer release and unpacks it in the background; the next start runs it. */
export class UpdateService {
  readonly #host: UpdateHost;
  /**
   * Ends a download under way, and also keeps `#fail` quiet afterwards.
   */
  readonly #stopped = new AbortController();
  #info: UpdateInfo;
  #checking: Promise<void> | undefined;
  /**
   * Unlike `#checking` it is never cleared, so old versions are tidied once in the life of the
   * service.
   */
  #tidying: Promise<void> | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(host: UpdateHost) {
    this.#host = host;
    const { currentVersion } = host;
    this.#info = { available: false, currentVersion, latestVersion: null, downloadState: 'idle', downloadProgress: 0 };
  }

  getUpdateInfo(): UpdateInfo {
    // A copy, so that no caller can change the state from outside.
    return { ...this.#info };
  }

  /** Never fails, and doesn't wait for the download. */
  async checkForUpdates(options: CheckOptions = {}): Promise<UpdateInfo> {
    const { feed } = this.#host;
    // A check during a download or an install would overwrite its state, so the caller just gets
    // what is known.
    if (feed && !['downloading', 'installing'].includes(this.#info.downloadState)) {
      // Callers that come while a check runs share it. The failure is turned into a state before
      // anyone awaits it, and clearing the field lets the next call check afresh.
      this.#checking ??= this.#check(feed, options)
        .catch((error: unknown) => this.#fail('Update check failed', error))
        .finally(() => (this.#checking = undefined));
      await this.#checking;
    }
    return this.getUpdateInfo();
  }

  async checkForUpdatesOnLaunch(): Promise<LaunchCheckResult> {
    autoUpdateLog.info('Checking for updates on launch...');
    const { available, latestVersion: version, downloadState } = await this.checkForUpdates();
    if (!available || !version) return { action: 'none' };
    if (getDismissedUpdateVersion() === version) return { action: 'skipped', reason: 'dismissed', version };
    return { action: downloadState === 'ready' ? 'ready' : 'downloading', version };
  }

  async installUpdate(): Promise<void> {
    const { downloadState, latestVersion } = this.#info;
    if (downloadState !== 'ready' || !latestVersion) throw new Error('No update ready to install');
    autoUpdateLog.info('Installing update and restarting...', { latestVersion });
    // Set before the restart is awaited: from here on a second install is refused and no new check
    // begins.
    this.#change({ downloadState: 'installing' });
    try {
      clearDismissedUpdateVersion();
      // Who asks for a version that once failed to start gets another try.
      this.#host.versions.clearStartNote(latestVersion);
      await this.#host.restart();
    } catch (error) {
      // This leaves `error`, but the version stays on disk, so a later check that still offers it
      // makes it `ready` without a download.
      this.#fail('The update could not be installed', error);
      throw error;
    }
  }

  /** Checks now, and then again and again. */
  start(intervalMs = PERIODIC_UPDATE_CHECK_MS): void {
    if (!this.#host.feed) return;
    this.checkForUpdatesOnLaunch().then(
      (result) => mainLog.info('[auto-update] Checked at launch:', result),
      (error: unknown) => autoUpdateLog.error('Update check failed', error),
    );
    // A second start replaces the timer of the first instead of adding one.
    clearInterval(this.#timer);
    autoUpdateLog.info(`Scheduling periodic update checks every ${Math.round(intervalMs / 60_000)} min`);
    this.#timer = setInterval(() => void this.checkForUpdates(), intervalMs).unref();
  }

  dispose(): void {
    clearInterval(this.#timer);
    this.#stopped.abort();
  }

  async #check(feed: NonNullable<UpdateHost['feed']>, { autoDownload = true, isAsked }: CheckOptions): Promise<void> {
    const { currentVersion, versions } = this.#host;
    this.#tidying ??= versions.tidy(currentVersion).catch((error) => autoUpdateLog.warn('Old versions stay', error));
    // Tidying deletes folders, so it has to be over before a download writes one. If it fails,
    // that is logged and the check goes on.
    await this.#tidying;
    const { findReleaseFile, readVersionManifest } = await import('@velto/shared/version-manifest');
    const manifest = await readVersionManifest(feed.url, feed.publicKey);
    // A check may begin while an earlier find is `ready`, and the user may install that during the
    // awaits above. Going on would replace `installing`.
    if (this.#info.downloadState === 'installing') return;
    const latestVersion = manifest.version;
    const file = findReleaseFile(manifest);
    // The signature of an old manifest stays valid, and so would the holes of its release.
    const isOffered = file && isNewer(latestVersion, currentVersion) && (isAsked || !versions.hasFailed(latestVersion));
    // Nothing is offered without a fitting file, for a release that isn't newer, or after a failed
    // start unless the user asks. `latestVersion` is filled in all the same, so `available` is
    // what counts: running 1.9.0 with 1.8.0 in the feed gives false and `1.8.0`.
    if (!isOffered) {
      return this.#change({ available: false, latestVersion, downloadState: 'idle' });
    }
    autoUpdateLog.info(`Update available: ${currentVersion} → ${latestVersion}`);
    const found = { available: true, latestVersion };
    if (versions.has(latestVersion)) return this.#change({ ...found, downloadState: 'ready', downloadProgress: 100 });
    // The state changes before the download starts, which keeps later checks from starting
    // another.
    this.#change({ ...found, downloadState: autoDownload ? 'downloading' : 'idle', downloadProgress: 0 });
    // Not awaited, so a failure has to be caught here: the check is over by then.
    if (autoDownload) this.#download(file, latestVersion).catch((error) => this.#fail('Update download failed', error));
  }

  async #download(file: ReleaseFile, version: string): Promise<void> {
    const { versions } = this.#host;
    const { installVersion } = await import('@velto/shared/version-installer');
    const folder = versions.folderOf(version);
    // Reached only when the folder holds no usable version, so what lies there is the rest of an
    // earlier attempt.
    await rm(folder, { recursive: true, force: true });
    await installVersion(file, folder, { signal: this.#stopped.signal, onProgress: (share) => this.#progress(share) });
    // An archive can match its manifest and still hold another release, such as 1.0.0 announced as
    // 2.0.0. Without this it would be reported as ready.
    if (!versions.has(version)) throw new Error(`The download is not version ${version}`);
    autoUpdateLog.info(`Update downloaded: v${version}`);
    this.#change({ downloadState: 'ready', downloadProgress: 100 });
  }

  #progress(share: number): void {
    const downloadProgress = Math.round(share * 100);
    // Shares of 0.416 and 0.424 both round to 42, and only the first is told. Progress bypasses
    // `#change`, so `onChange` hears of new states and not of each percent.
    if (downloadProgress === this.#info.downloadProgress) return;
    this.#info = { ...this.#info, downloadProgress };
    this.#host.onProgress(downloadProgress);
  }

  #fail(what: string, error: unknown): void {
    // Once disposed, the aborted download ends up here too, and that is no failure to report.
    if (this.#stopped.signal.aborted) return;
    autoUpdateLog.error(what, error);
    // Only a check fails in this state, and what it found before can be installed without a connection.
    if (this.#info.downloadState === 'ready') return;
    this.#change({ downloadState: 'error', error: (error instanceof Error && error.message) || 'Check failed' });
  }

  #change(change: Partial<UpdateInfo>): void {
    // The order matters: an old error goes with each change, unless the change brings one itself.
    this.#info = { ...this.#info, error: undefined, ...change };
    this.#host.onChange(this.getUpdateInfo());
  }
}
