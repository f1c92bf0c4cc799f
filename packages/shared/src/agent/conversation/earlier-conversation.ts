import type { BackendConfig, RecoveryMessage } from '../backend/types.ts';
import { formatBranchSeed, formatMissedPart, formatRecoveryContext } from './conversation-context.ts';
import { buildTransferredSessionContext } from './conversation-summary.ts';

/** What was said where the model can't remember it: in a branch's parent, on another server, or in a lost session. */
export class EarlierConversation {
  readonly #host: BackendConfig;
  #currentMessage: string | null = null;

  constructor(host: BackendConfig) {
    this.#host = host;
  }

  beginTurn(message: string): void {
    this.#currentMessage = message;
  }

  /** Marked before the turn runs, so that a failed first turn doesn't send it again. */
  takeBranchSeed(): string | null {
    const format = this.#host.hasMissedPart?.() ? formatMissedPart : formatBranchSeed;
    const seed = format(this.#withoutCurrent(this.#host.getBranchSeedMessages?.()));
    if (seed) this.#host.markBranchSeedApplied?.();
    return seed;
  }

  takeTransferSummary(): string | null {
    const summary = this.#host.getTransferredSessionSummary?.();
    if (!summary) return null;
    this.#host.markTransferredSessionSummaryApplied?.();
    return buildTransferredSessionContext(summary);
  }

  recoveryContext(): string | null {
    return formatRecoveryContext(this.#withoutCurrent(this.#host.getRecoveryMessages?.()));
  }

  /** The host has stored the message of this turn already; the model must not get it twice. */
  #withoutCurrent(messages: RecoveryMessage[] = []): RecoveryMessage[] {
    const last = messages.at(-1);
    return last?.type === 'user' && last.content === this.#currentMessage ? messages.slice(0, -1) : messages;
  }
}
