/*
 * Keeps two views of token use: the latest message, which tells how full the context is, and the
 * session's totals, from which the cache's share comes. Messages are recorded as they arrive and
 * only replace the latest one; completing a turn adds a single usage to the totals. The update
 * sent out after each message therefore mixes a current input with a cache share that covers
 * completed turns only.
 */
import type { UsageUpdate } from '../backend/types.ts';

interface MessageUsageInput {
  /** The fresh input only; cache reads and writes come on top. */
  inputTokens: number;
  outputTokens?: number;
  cacheReadTokens?: number;
  cacheCreationTokens?: number;
}

interface MessageUsage extends Required<MessageUsageInput> {
  timestamp: number;
}

interface SessionUsage {
  totalInputTokens: number;
  totalOutputTokens: number;
  totalCacheReadTokens: number;
  totalCacheCreationTokens: number;
  messageCount: number;
  startedAt: number;
}

interface UsageTrackerConfig {
  contextWindow?: number;
  onUsageUpdate?: (update: UsageUpdate) => void;
  onDebug?: (message: string) => void;
}

const emptyUsage = (): SessionUsage => ({
  totalInputTokens: 0,
  totalOutputTokens: 0,
  totalCacheReadTokens: 0,
  totalCacheCreationTokens: 0,
  messageCount: 0,
  startedAt: Date.now(),
});

/** Accounts for an agent's tokens: the session's totals, the cache's share and how full the context is. */
export class UsageTracker {
  readonly #config: UsageTrackerConfig;
  #session = emptyUsage();
  /**
   * Its input already includes the cached tokens. It stays after a turn completes, so the
   * context's fill can be read between turns, and completing again without a new message would add
   * it twice.
   */
  #last: MessageUsage | null = null;
  #contextWindow: number | undefined;

  constructor(config: UsageTrackerConfig = {}) {
    this.#config = config;
    this.#contextWindow = config.contextWindow;
  }

  recordMessageUsage({
    inputTokens,
    outputTokens = 0,
    cacheReadTokens = 0,
    cacheCreationTokens = 0,
  }: MessageUsageInput) {
    // Cached tokens fill the context too: 100 fresh, 800 read and 100 written make an input of
    // 1000.
    const whole = inputTokens + cacheReadTokens + cacheCreationTokens;
    this.#last = { inputTokens: whole, outputTokens, cacheReadTokens, cacheCreationTokens, timestamp: Date.now() };
    this.#debug(`Message usage: ${whole} input, ${outputTokens} output, ${cacheReadTokens} cache read`);
    // Comes after the latest usage is stored, because the update reads its input from there.
    this.#config.onUsageUpdate?.(this.buildUsageUpdate());
  }

  /** Only a turn's closing usage counts: every message in it had the earlier ones as its input. */
  recordTurnComplete(closing: MessageUsageInput | null = this.#last) {
    if (closing) {
      this.#session.totalInputTokens += closing.inputTokens;
      this.#session.totalOutputTokens += closing.outputTokens ?? 0;
      this.#session.totalCacheReadTokens += closing.cacheReadTokens ?? 0;
      this.#session.totalCacheCreationTokens += closing.cacheCreationTokens ?? 0;
      this.#session.messageCount += 1;
    }
    this.#debug(`Turn complete: ${this.#session.messageCount} messages, ${this.#session.totalInputTokens} total input`);
  }

  setContextWindow(tokens: number) {
    this.#contextWindow = tokens;
    this.#debug(`Context window set: ${tokens}`);
  }

  getContextWindow() {
    return this.#contextWindow;
  }

  getLastMessageUsage(): MessageUsage | null {
    return this.#last && { ...this.#last };
  }

  getSessionUsage(): SessionUsage {
    return { ...this.#session };
  }

  getCurrentInputTokens() {
    return this.#last?.inputTokens ?? 0;
  }

  getCacheHitRate() {
    const { totalInputTokens, totalCacheReadTokens } = this.#session;
    // With 1000 input tokens of which 800 were read from the cache this gives 0.8. The check for
    // zero avoids NaN before the first completed turn.
    return totalInputTokens === 0 ? 0 : totalCacheReadTokens / totalInputTokens;
  }

  getContextUsagePercent(): number | undefined {
    // Undefined while no message is recorded or the window is unset or zero. 170,000 tokens in a
    // window of 200,000 give 85, which is filling but not critical.
    return this.#contextWindow && this.#last ? (this.#last.inputTokens / this.#contextWindow) * 100 : undefined;
  }

  isContextFilling() {
    return (this.getContextUsagePercent() ?? 0) > 80;
  }

  isContextCritical() {
    return (this.getContextUsagePercent() ?? 0) > 95;
  }

  reset() {
    // The context window is kept: it belongs to the model in use, not to the counts.
    this.#session = emptyUsage();
    this.#last = null;
    this.#debug('Usage tracker reset');
  }

  buildUsageUpdate(): UsageUpdate {
    return {
      inputTokens: this.getCurrentInputTokens(),
      ...(this.#contextWindow === undefined ? {} : { contextWindow: this.#contextWindow }),
      cacheHitRate: this.getCacheHitRate(),
    };
  }

  #debug(message: string) {
    this.#config.onDebug?.(`[UsageTracker] ${message}`);
  }
}
