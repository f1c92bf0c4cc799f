import type { SessionCompleteEvent } from '@velto/shared/protocol/sessions';

interface Usage {
  tokens: number;
  costUsd: number;
}

/** Sessions report running totals; a run counts what they grew by. */
export class RunUsage implements Usage {
  tokens = 0;
  costUsd = 0;
  readonly #sessions = new Map<string, Usage>();

  /** Answers what the session has used in all. */
  add({ sessionId, tokenUsage }: SessionCompleteEvent): Usage | undefined {
    if (!tokenUsage) return undefined;
    const before = this.#sessions.get(sessionId) ?? { tokens: 0, costUsd: 0 };
    const now = {
      tokens: tokenUsage.inputTokens + tokenUsage.outputTokens,
      costUsd: tokenUsage.costUsd || before.costUsd,
    };
    this.tokens += Math.max(0, now.tokens - before.tokens);
    this.costUsd += Math.max(0, now.costUsd - before.costUsd);
    this.#sessions.set(sessionId, now);
    return now;
  }

  /** What to log when the budget is used up. */
  breachOf(budget: number | undefined) {
    if (budget === undefined || this.tokens < budget) return undefined;
    return { kind: 'budget-breach', metric: 'tokens', value: this.tokens, limit: budget } as const;
  }
}
