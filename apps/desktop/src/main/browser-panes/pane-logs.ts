/*
 * Remembers in memory what a pane's page logged, requested and downloaded, for later reading.
 * Console lines and requests arrive through the driver's events once watch has run, while
 * downloads are handed in from outside. Reading downloads also changes state: it settles which
 * ended ones no longer count as new.
 */
import type { ConsoleEntry, DownloadEntry, NetworkEntry } from '@velto/session-tools-core/browser-pane-fns';
import type { HTTPRequest, Page as DriverPage } from 'puppeteer-core';
import type { Download } from '../shell/types.ts';
import { clamp } from './time-limit.ts';

const KEPT = 500;
const MAX_TEXT = 2000;
const LEVELS: Record<string, ConsoleEntry['level']> = { info: 'info', warn: 'warn', error: 'error', assert: 'error' };
const STATES = { started: 'started', progress: 'started', completed: 'completed', canceled: 'cancelled' } as const;

function keep<T>(list: T[], entry: T): void {
  // push answers the new length, so the 501st entry drives out the oldest.
  if (list.push(entry) > KEPT) list.shift();
}

/** What happened in a pane: console, requests and downloads. */
export class PaneLogs {
  readonly #console: ConsoleEntry[] = [];
  readonly #requests: NetworkEntry[] = [];
  readonly #downloads = new Map<string, DownloadEntry>();
  /** Downloads whose end was reported: a wait is for one that ends later. */
  readonly #reported = new Set<string>();

  watch(page: DriverPage): void {
    page.on('console', (message) => this.addConsole(LEVELS[message.type()] ?? 'log', message.text()));
    page.on('pageerror', (error) => this.addConsole('error', String(error)));
    // A request that finished without a response gets status 0, and so counts as not ok.
    page.on('requestfinished', (request) => this.#addRequest(request, request.response()?.status() ?? 0));
    page.on('requestfailed', (request) => this.#addRequest(request, 0));
  }

  addConsole(level: ConsoleEntry['level'], message: string): void {
    keep(this.#console, { timestamp: Date.now(), level, message: message.slice(0, MAX_TEXT) });
  }

  addDownload({ id, url, fileName, path, state, receivedBytes, totalBytes }: Download): void {
    this.#downloads.set(id, {
      id,
      timestamp: this.#downloads.get(id)?.timestamp ?? Date.now(),
      url: url.slice(0, MAX_TEXT),
      filename: fileName,
      state: STATES[state],
      bytesReceived: receivedBytes,
      totalBytes,
      savePath: path || undefined,
    });
  }

  readConsole({ limit = 50, level = 'all' } = {}): ConsoleEntry[] {
    // Filtering comes before the cut: a limit of 50 errors gives the last 50 errors, not those
    // among the last 50 lines. The lower bound of 1 matters, as slice(-0) would give the whole
    // list.
    return this.#console.filter((entry) => level === 'all' || entry.level === level).slice(-clamp(limit, 1, KEPT));
  }

  readRequests({ limit = 50, status = 'all' } = {}): NetworkEntry[] {
    // Status 404 matches '4xx' as well as 'failed'; a request that got no answer has status 0 and
    // matches only 'failed' or '0xx'.
    const matches = (entry: NetworkEntry) =>
      status === 'failed' ? !entry.ok : status === `${Math.floor(entry.status / 100)}xx`;
    return this.#requests.filter((entry) => status === 'all' || matches(entry)).slice(-clamp(limit, 1, KEPT));
  }

  hasNewEndedDownload(): boolean {
    return this.#downloads.values().some(({ id, state }) => state !== 'started' && !this.#reported.has(id));
  }

  readDownloads(limit = 20): DownloadEntry[] {
    const entries = [...this.#downloads.values()];
    // Marks ended downloads before the cut, so those that the limit leaves out count as reported
    // too.
    for (const { id, state } of entries) if (state !== 'started') this.#reported.add(id);
    return entries.slice(-clamp(limit, 1, 200));
  }

  #addRequest(request: HTTPRequest, status: number): void {
    keep(this.#requests, {
      timestamp: Date.now(),
      method: request.method(),
      url: request.url().slice(0, MAX_TEXT),
      status,
      resourceType: request.resourceType(),
      ok: status >= 200 && status < 400,
    });
  }
}
