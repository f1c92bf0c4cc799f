/*
 * Takes the webhooks that are due together and sends them side by side. Each passes the rate
 * limiter first, then goes through the retry scheduler, which queues it before the first try and
 * takes it out or leaves it there by the result. Whatever the outcome, `send` records it in the
 * history before handing it back.
 */
import { say } from '../../i18n/say.ts';
import type { WebhookResult } from '../../protocol/automations.ts';
import { createWebhookHistoryEntry } from '../history/entries.ts';
import { recordHistory } from '../history/store.ts';
import type { Variables } from '../matching/variables.ts';
import { EndpointRateLimiter } from './endpoint-limiter.ts';
import { expandUrl, pickKeptVariables } from './expand.ts';
import { executeWithRetry, unanswered } from './request.ts';
import { RetryScheduler, type WebhookCall } from './retry-scheduler.ts';

const IMMEDIATE_RETRIES = 2;

/** Sends the webhooks of one workspace, and writes down what became of them. */
export class WebhookSender {
  /**
   * Call `tick` on this instance: the set of requests under way lives in it, and another scheduler
   * on the same folder could send an entry whose first try still runs.
   */
  readonly retries: RetryScheduler;
  readonly #root: string;
  readonly #stop: AbortSignal;
  readonly #limiter = new EndpointRateLimiter();

  /** On `stop`, a request that waits for its next try is left to the queue. */
  constructor(workspaceRootPath: string, stop: AbortSignal) {
    this.#root = workspaceRootPath;
    this.#stop = stop;
    this.retries = new RetryScheduler(workspaceRootPath, stop);
  }

  send(due: Pick<WebhookCall, 'matcherId' | 'action'>[], variables: Variables): Promise<WebhookResult[]> {
    // Results keep the order of `due`. If one delivery or history write rejects, the whole promise
    // rejects while the others run on.
    return Promise.all(
      due.map(async ({ matcherId, action }) => {
        // Who tries one of them again sends all of the automation's.
        const together = due.filter((other) => other.matcherId === matcherId).map((other) => other.action);
        const kept = pickKeptVariables(together, variables);
        const result = await this.#deliver({ matcherId, action, kept }, variables);
        const run = { ...result, matcherId, ok: result.success, method: action.method, variables: kept };
        // A failure that may pass gets its entry now and another when the scheduler ends its later
        // tries.
        await recordHistory(this.#root, createWebhookHistoryEntry(run));
        return result;
      }),
    );
  }

  async #deliver(call: WebhookCall, env: Variables): Promise<WebhookResult> {
    const url = expandUrl(call.action.url, env);
    // A refused request never enters the queue, so it is not tried again later; `attempts: 0`
    // tells that nothing was sent.
    if (!this.#limiter.allow(url)) {
      return { ...unanswered(url, say('engine.webhook.tooMany')), attempts: 0 };
    }
    const retry = { maxAttempts: IMMEDIATE_RETRIES, signal: this.#stop };
    // The first tries use all variables, while `call` carries only the kept ones, which are what
    // reaches the queue file.
    return this.retries.sendOrKeep(call, env, () => executeWithRetry(call.action, { env, retry }));
  }
}
