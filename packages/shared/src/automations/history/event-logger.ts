/*
 * Collects events as JSON lines in memory and appends them to the log together, shortly after the
 * first of a burst. A failed write leaves the lines in the buffer and is tried again after a
 * growing delay. When the attempts are used up, the lines go to `onEventLost` or, without such a
 * callback, the newest stay for a later write. The one timer serves both the normal flush and the
 * retries.
 */
import { randomUUID } from 'node:crypto';
import { renameSync, statSync } from 'node:fs';
import { createLogger } from '../../utils/debug.ts';
import { appendLinesSync } from '../../utils/disk/json-lines.ts';
import { logPlaceOf } from '../../workspaces/git-ignore.ts';
import { placeOf } from '../../workspaces/places.ts';

const log = createLogger('event-logger');

const FLUSH_DELAY_MS = 100;
const RETRY_DELAY_MS = 100;
const MAX_RETRIES = 3;
const MAX_FILE_BYTES = 10 * 1024 * 1024;
/** Entries hold whole prompts and files that tools wrote; a folder that stays unwritable must not fill the memory with them. */
const MAX_REQUEUED_LINES = 200;

interface EventLogRecord {
  type: string;
  sessionId?: string;
  workspaceId: string;
  data: object;
  results: never[];
  durationMs: number;
}

/**
 * The lines are the JSON texts that were to be appended, oldest first.
 */
export type OnEventLost = (lines: string[], lastError: unknown) => void;

/** Writes `events.jsonl`, a burst of events in one append. */
export class AutomationEventLogger {
  onEventLost?: OnEventLost;
  readonly #root: string;
  #buffer: string[] = [];
  #timer?: NodeJS.Timeout;
  #failures = 0;
  #isDisposed = false;

  constructor(workspaceRootPath: string) {
    this.#root = workspaceRootPath;
  }

  getLogPath(): string {
    return placeOf(this.#root, 'events.jsonl');
  }

  log(record: EventLogRecord): void {
    if (this.#isDisposed) return log.warn('[AutomationEventLogger] Attempted to log after disposal');
    const head = { id: randomUUID(), time: new Date().toISOString(), source: 'velto-agent/automations' };
    // Turned into text at once, so later changes to `data` do not reach the log.
    this.#buffer.push(JSON.stringify({ ...head, ...record }));
    this.#flushIn(FLUSH_DELAY_MS);
  }

  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.#buffer.length === 0) return;
    try {
      this.#setAsideWhenFull();
      appendLinesSync(this.getLogPath(), this.#buffer);
      // Emptied only after the append has returned; if it throws, the same lines are still there
      // for the next attempt.
      this.#buffer = [];
      this.#failures = 0;
    } catch (error) {
      this.#failed(error);
    }
  }

  /** Writes at once, since the process may end in the next moment. */
  dispose(): void {
    // Set before the flush, so that a failed last write gives up at once instead of arming a
    // timer.
    this.#isDisposed = true;
    this.flush();
    this.#buffer = [];
  }

  #flushIn(delay: number): void {
    // A pending timer is kept, so further events neither postpone the write nor shorten the wait
    // for a retry.
    this.#timer ??= setTimeout(() => this.flush(), delay).unref();
  }

  #setAsideWhenFull(): void {
    const path = logPlaceOf(this.#root, 'events.jsonl');
    const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
    // Replaces the previous old file, so one is kept at most. The size is checked before the
    // append, so the log can pass the limit by one batch.
    if (size > MAX_FILE_BYTES) renameSync(path, logPlaceOf(this.#root, 'events.old.jsonl'));
  }

  #failed(error: unknown): void {
    const attempt = ++this.#failures;
    log.error(`[AutomationEventLogger] Write failed (attempt ${attempt}/${MAX_RETRIES}):`, error);
    // The first failure waits 100 ms and the second 200 ms; the third gives up.
    if (attempt < MAX_RETRIES && !this.#isDisposed) return this.#flushIn(RETRY_DELAY_MS * 2 ** (attempt - 1));
    this.#failures = 0;
    if (this.onEventLost) return this.onEventLost(this.#buffer.splice(0), error);
    // No timer is armed here: these lines wait for the next `log()` or `flush()`, with the count
    // of failures starting afresh.
    this.#buffer = this.#buffer.slice(-MAX_REQUEUED_LINES);
    log.error(`[AutomationEventLogger] Events re-queued after ${MAX_RETRIES} failed attempts`);
  }
}
