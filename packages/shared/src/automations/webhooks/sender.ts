import type { WebhookResult } from '../../protocol/automations.ts';
import { createLogger } from '../../utils/debug.ts';
import type { WebhookAction } from '../action-schema.ts';
import { createWebhookHistoryEntry } from '../history/entries.ts';
import { recordHistory } from '../history/store.ts';
import { expandEnvVars, type Variables } from '../matching/variables.ts';
import { EndpointRateLimiter } from './endpoint-limiter.ts';
import { executeWithRetry, isTransientFailure, unanswered } from './request.ts';
import { RetryScheduler } from './retry-scheduler.ts';

const log = createLogger('webhook-handler');

const IMMEDIATE_RETRIES = 2;

export interface WebhookCall {
  matcherId: string;
  action: WebhookAction;
}

/** Sends the webhooks of one workspace, and writes down what became of them. */
export class WebhookSender {
  readonly retries: RetryScheduler;
  readonly #root: string;
  readonly #stop: AbortSignal;
  readonly #limiter = new EndpointRateLimiter();

  /** On `stop`, a request that waits for its next try goes into the queue at once. */
  constructor(workspaceRootPath: string, stop: AbortSignal) {
    this.#root = workspaceRootPath;
    this.#stop = stop;
    this.retries = new RetryScheduler(workspaceRootPath, stop);
  }

  send(calls: WebhookCall[], variables: Variables): Promise<WebhookResult[]> {
    return Promise.all(
      calls.map(async (call) => {
        const result = await this.#deliver(call, variables);
        const run = { ...result, matcherId: call.matcherId, ok: result.success, method: call.action.method };
        await recordHistory(this.#root, createWebhookHistoryEntry(run));
        return result;
      }),
    );
  }

  async #deliver({ matcherId, action }: WebhookCall, env: Variables): Promise<WebhookResult> {
    const url = expandEnvVars(action.url, env);
    if (!this.#limiter.allow(url)) {
      return { ...unanswered(url, 'Rate-limited: too many requests to this endpoint'), attempts: 0 };
    }
    const retry = { maxAttempts: IMMEDIATE_RETRIES, signal: this.#stop };
    const result = await executeWithRetry(action, { env, retry });
    if (isTransientFailure(result)) {
      await this.retries
        .enqueue(matcherId, action, env, result)
        .catch((error: unknown) => log.warn('[WebhookHandler] Failed to enqueue for deferred retry:', error));
    }
    return result;
  }
}
