/** What a session's model calls have used so far. */
export interface TokenUsage {
  inputTokens: number;
  outputTokens: number;
  totalTokens: number;
  /** Tokens that the conversation fills in the model's context right now. */
  contextTokens: number;
  costUsd: number;
  cacheReadTokens?: number;
  cacheCreationTokens?: number;
  /** Size of the model's context window. */
  contextWindow?: number;
}

/** Frozen, so that no caller can count into everybody's zero; copy it for a new session. */
export const DEFAULT_TOKEN_USAGE: Readonly<TokenUsage> = Object.freeze({
  inputTokens: 0,
  outputTokens: 0,
  totalTokens: 0,
  contextTokens: 0,
  costUsd: 0,
});
