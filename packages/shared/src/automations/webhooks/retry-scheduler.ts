import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { z } from 'zod';
import type { WebhookResult } from '../../protocol/automations.ts';
import { atomicWriteFileSync } from '../../utils/files.ts';
import { appendJsonLineSync, joinLines, readJsonLinesSync } from '../../utils/json-lines.ts';
import { type WebhookAction, WebhookActionSchema } from '../action-schema.ts';
import { AUTOMATIONS_RETRY_QUEUE_FILE } from '../constants.ts';
import { createWebhookHistoryEntry, redactUrl } from '../history/entries.ts';
import { recordHistory } from '../history/store.ts';
import { withMutex } from '../locks.ts';
import { type Variables, webhookSecrets } from '../matching/variables.ts';
import { pickUsedVariables } from './expand.ts';
import { executeWebhookRequest } from './request.ts';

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

/** Requests whose receiver did not answer. They wait in a file, and so outlive a restart. */
export class RetryScheduler {
  readonly #root: string;
  readonly #path: string;
  readonly #stop?: AbortSignal;
  #isRunning = false;

  constructor(workspaceRootPath: string, stop?: AbortSignal) {
    this.#root = workspaceRootPath;
    this.#path = join(workspaceRootPath, AUTOMATIONS_RETRY_QUEUE_FILE);
    this.#stop = stop;
  }

  enqueue(matcherId: string, action: WebhookAction, variables: Variables, failure: WebhookResult): Promise<void> {
    const now = Date.now();
    const entry: RetryQueueEntry = {
      id: `${matcherId}-${now}-${randomBytes(2).toString('hex')}`,
      matcherId,
      action,
      env: pickUsedVariables(action, variables),
      expandedUrl: redactUrl(failure.url),
      deferredAttempt: 0,
      nextRetryAt: now + DEFERRED_DELAYS_MS[0],
      createdAt: now,
      lastError: failure.error,
    };
    return withMutex(this.#root, () => appendJsonLineSync(this.#path, entry));
  }

  /** Sends what is due, one after the other. */
  async tick(now = Date.now()): Promise<void> {
    if (this.#isRunning) return;
    this.#isRunning = true;
    try {
      for (const entry of this.#read()) {
        if (entry.nextRetryAt <= now && !this.#stop?.aborted) await this.#retry(entry, now);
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
    const run = { ...result, matcherId, ok: result.success, method: action.method, attempts };
    await recordHistory(this.#root, createWebhookHistoryEntry(run));
  }

  /** After each request, so that a crash repeats at most one; and read afresh, since others write meanwhile. */
  #replace(id: string, replacement: RetryQueueEntry[]): Promise<void> {
    return withMutex(this.#root, () => {
      const entries = readJsonLinesSync(this.#path).flatMap((entry) => (entry.id === id ? replacement : [entry]));
      atomicWriteFileSync(this.#path, joinLines(entries.map((entry) => JSON.stringify(entry))));
    });
  }
}
