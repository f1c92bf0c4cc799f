import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import type { WebhookResult } from '../../protocol/automations.ts';
import { createLogger } from '../../utils/debug.ts';
import { atomicWriteFile } from '../../utils/disk/files.ts';
import { appendJsonLineSync, joinLines, readJsonLinesSync } from '../../utils/disk/json-lines.ts';
import { type WebhookAction, WebhookActionSchema } from '../action-schema.ts';
import { logPlaceOf } from '../../workspaces/git-ignore.ts';
import { placeOf } from '../../workspaces/places.ts';
import { AUTOMATIONS_RETRY_QUEUE_FILE } from '../constants.ts';
import { createWebhookHistoryEntry, redactUrl } from '../history/entries.ts';
import { recordHistory } from '../history/store.ts';
import { withMutex } from '../locks.ts';
import { type Variables, webhookSecrets } from '../matching/variables.ts';
import { expandUrl } from './expand.ts';
import { executeWebhookRequest, isTransientFailure } from './request.ts';

const log = createLogger('retry-scheduler');

const DEFERRED_DELAYS_MS = [300_000, 1_800_000, 3_600_000] as const;

const RetryQueueEntrySchema = z.looseObject({
  id: z.string(),
  matcherId: z.string(),
  action: WebhookActionSchema,
  /** Absent where the action is stored with its variables filled in. */
  env: z.record(z.string(), z.string()).optional(),
  deferredAttempt: z.number(),
  nextRetryAt: z.number(),
  lastError: z.string().optional(),
});

type RetryQueueEntry = z.infer<typeof RetryQueueEntrySchema>;

const CLOCK_SLACK_MS = 60_000;

/** None waits longer than its delay. One that seems to was put off by a clock that was ahead. */
const isDue = ({ nextRetryAt, deferredAttempt }: RetryQueueEntry, now: number): boolean =>
  nextRetryAt <= now || nextRetryAt > now + (DEFERRED_DELAYS_MS[deferredAttempt] ?? 0) + CLOCK_SLACK_MS;

export interface WebhookCall {
  matcherId: string;
  action: WebhookAction;
  /** Of the event, as far as they are stored. */
  kept: Variables;
}

/** Requests whose receiver did not answer. They wait in a file, and so outlive a restart. */
export class RetryScheduler {
  readonly #root: string;
  readonly #stop?: AbortSignal;
  /** After a sleep of the machine such an entry can be due while its first try still waits. */
  readonly #underWay = new Set<string>();
  #isRunning = false;

  constructor(workspaceRootPath: string, stop?: AbortSignal) {
    this.#root = workspaceRootPath;
    this.#stop = stop;
  }

  get #path(): string {
    return placeOf(this.#root, AUTOMATIONS_RETRY_QUEUE_FILE);
  }

  /**
   * The request waits in the queue from before its first try, so that a quit or a crash meanwhile can't lose it. It
   * stays there when it fails in a way that may pass.
   */
  async sendOrKeep(
    { matcherId, action, kept: env }: WebhookCall,
    variables: Variables,
    send: () => Promise<WebhookResult>,
  ): Promise<WebhookResult> {
    const createdAt = Date.now();
    const entry: RetryQueueEntry = {
      id: `${matcherId}-${createdAt}-${randomBytes(4).toString('hex')}`,
      matcherId,
      action,
      env,
      expandedUrl: redactUrl(expandUrl(action.url, variables)),
      deferredAttempt: 0,
      nextRetryAt: createdAt + DEFERRED_DELAYS_MS[0],
      createdAt,
    };
    const warn = (error: unknown) => log.warn('[RetryScheduler] Failed to write the queue:', error);
    this.#underWay.add(entry.id);
    await withMutex(this.#root, () =>
      appendJsonLineSync(logPlaceOf(this.#root, AUTOMATIONS_RETRY_QUEUE_FILE), entry),
    ).catch(warn);
    const result = await send();
    const waiting = { ...entry, nextRetryAt: Date.now() + DEFERRED_DELAYS_MS[0], lastError: result.error };
    await this.#replace(entry.id, isTransientFailure(result) ? [waiting] : []).catch(warn);
    this.#underWay.delete(entry.id);
    return result;
  }

  /** Sends what is due, one after the other. */
  async tick(now = Date.now()): Promise<void> {
    if (this.#isRunning) return;
    this.#isRunning = true;
    try {
      const due = this.#read().filter((entry) => isDue(entry, now) && !this.#underWay.has(entry.id));
      for (const entry of due) {
        if (this.#stop?.aborted) return;
        // On a full drive this fails, as taking out the entry would: its request would be sent again every minute.
        await this.#replace(entry.id, [entry]);
        await this.#retry(entry, now);
      }
    } finally {
      this.#isRunning = false;
    }
  }

  #read(): RetryQueueEntry[] {
    return readJsonLinesSync(this.#path).flatMap((record) => RetryQueueEntrySchema.safeParse(record).data ?? []);
  }

  async #retry(entry: RetryQueueEntry, now: number): Promise<void> {
    const { id, matcherId, action, env } = entry;
    const result = await executeWebhookRequest(action, { env: env && { ...env, ...webhookSecrets() } });
    const attempts = entry.deferredAttempt + 1;
    const delay = result.success ? undefined : DEFERRED_DELAYS_MS[attempts];
    if (delay) {
      return this.#replace(id, [
        { ...entry, deferredAttempt: attempts, nextRetryAt: now + delay, lastError: result.error },
      ]);
    }
    await this.#replace(id, []);
    const run = { ...result, matcherId, ok: result.success, method: action.method, attempts, variables: env };
    await recordHistory(this.#root, createWebhookHistoryEntry(run));
  }

  /** After each request, so that a crash repeats at most one; and read afresh, since others write meanwhile. */
  #replace(id: string, replacement: RetryQueueEntry[]): Promise<void> {
    return withMutex(this.#root, async () => {
      const entries = readJsonLinesSync(this.#path).flatMap((entry) => (entry.id === id ? replacement : [entry]));
      await atomicWriteFile(this.#path, joinLines(entries.map((entry) => JSON.stringify(entry))));
    });
  }
}
