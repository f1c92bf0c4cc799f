/*
 * Follows each download of a browser from its first event to its last and passes every step on to
 * the page that started it. event() takes the browser's messages: #began() stores an entry under
 * the download's guid, and #moved() updates it and drops it at the end. A finished file that still
 * lies under its guid gets its proper name on the way.
 */
import { existsSync, renameSync } from 'node:fs';
import { basename, join, parse } from 'node:path';
import type { Download } from '../types.ts';
import type { CdpEvent } from './cdp-connection.ts';
import type { ChromiumPage } from './chromium-page.ts';

interface DownloadBegin {
  guid: string;
  url: string;
  suggestedFilename: string;
  frameId: string;
}

interface DownloadProgress {
  guid: string;
  state: 'inProgress' | 'completed' | 'canceled';
  receivedBytes: number;
  totalBytes: number;
  filePath?: string;
}

/**
 * 'started' is missing, since it comes from #began() and not from a progress event.
 */
const stateNames = { inProgress: 'progress', completed: 'completed', canceled: 'canceled' } as const;

/** Told to use a download's own name, an invisible browser writes over the user's file of that name. */
function giveName(folder: string, path: string, fileName: string): string {
  // basename drops any folders in the suggested name, so '../../a.txt' stays inside the folder as
  // 'a.txt'.
  const { name, ext } = parse(basename(fileName));
  let free = join(folder, name + ext);
  // With 'report.pdf' and 'report (1).pdf' present, the result is 'report (2).pdf'.
  for (let count = 1; existsSync(free); count++) free = join(folder, `${name} (${count})${ext}`);
  try {
    renameSync(path, free);
    return free;
  } catch {
    // The download itself is complete, so it is reported under the path it already has.
    return path;
  }
}

/** Tells each page about the downloads it started. */
export class Downloads {
  readonly #running = new Map<string, { page: ChromiumPage | undefined; download: Download }>();
  readonly #pageOfFrame: (frameId: string) => ChromiumPage | undefined;
  readonly #folder: string;

  /** An invisible browser saves into `folder`, each download under its id. */
  constructor(pageOfFrame: (frameId: string) => ChromiumPage | undefined, folder: string) {
    this.#folder = folder;
    this.#pageOfFrame = pageOfFrame;
  }

  event({ method, params }: CdpEvent): void {
    if (method === 'Browser.downloadWillBegin') this.#began(params as unknown as DownloadBegin);
    if (method === 'Browser.downloadProgress') this.#moved(params as unknown as DownloadProgress);
  }

  #began({ guid, url, suggestedFilename, frameId }: DownloadBegin): void {
    const download: Download = {
      id: guid,
      url,
      fileName: suggestedFilename,
      path: '',
      state: 'started',
      receivedBytes: 0,
      totalBytes: 0,
    };
    const page = this.#pageOfFrame(frameId);
    this.#running.set(guid, { page, download });
    page?.emitDownload(download);
  }

  #moved({ guid, state, receivedBytes, totalBytes, filePath = '' }: DownloadProgress): void {
    const known = this.#running.get(guid);
    if (!known) return;
    // A path other than the folder plus guid was named by the browser, and stays as it is.
    const isUnnamed = state === 'completed' && filePath === join(this.#folder, guid);
    const path = isUnnamed ? giveName(this.#folder, filePath, known.download.fileName) : filePath;
    // A new object, so that one already handed to a page doesn't change afterwards.
    known.download = { ...known.download, state: stateNames[state], receivedBytes, totalBytes, path };
    if (state !== 'inProgress') this.#running.delete(guid);
    known.page?.emitDownload(known.download);
  }
}
