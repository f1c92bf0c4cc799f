import type { AgentEvent, AgentEventOf, PendingSourceActivationRestart } from '../backend/types.ts';

type DrainPolicy = 'fire-on-non-tool-result' | 'batch-boundary';

/**
 * Decides when a turn that activated a source stops: after all results of the model's parallel calls are told, and
 * before anything of its next answer, which belongs to a response that is being cancelled.
 */
export class SourceActivationDrainController {
  readonly #policy: DrainPolicy;
  #captured: PendingSourceActivationRestart | null = null;
  #fired = false;

  constructor(policy: DrainPolicy) {
    this.#policy = policy;
  }

  get capturedSlug() {
    return this.#captured?.sourceSlug ?? null;
  }

  get hasFired() {
    return this.#fired;
  }

  shouldFireBeforeEvent(event: AgentEvent): AgentEventOf<'source_activated'> | null {
    if (this.#policy === 'batch-boundary' || event.type === 'tool_result') return null;
    return this.shouldFireAtBoundary();
  }

  /** True when the caller yields the event without handling it further. */
  observe(event: AgentEvent, consumePending: () => PendingSourceActivationRestart | null): boolean {
    if (this.#fired) return false;
    const pending = event.type === 'tool_result' ? consumePending() : null;
    this.#captured ??= pending;
    return this.#captured !== null;
  }

  shouldFireAtBoundary(): AgentEventOf<'source_activated'> | null {
    return this.#captured && !this.#fired ? this.#takeFire() : null;
  }

  #takeFire(): AgentEventOf<'source_activated'> {
    if (!this.#captured) throw new Error('SourceActivationDrainController.takeFire() called with no captured restart');
    this.#fired = true;
    return {
      type: 'source_activated',
      sourceSlug: this.#captured.sourceSlug,
      originalMessage: this.#captured.userMessage,
    };
  }
}
