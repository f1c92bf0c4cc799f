/*
 * Judges how easily a token could be guessed, and compares a given token with the expected one. A
 * token that is too short or repeats one character is refused; few distinct characters or a
 * pattern only bring a warning.
 */
import { createHash, timingSafeEqual } from 'node:crypto';
import { say, tell } from '@velto/shared/i18n/say';

export const MIN_TOKEN_LENGTH = 16;
const FEW_CHARACTERS = 8;

export interface TokenEntropyResult {
  ok: boolean;
  error?: string;
  /** The token is accepted, but weak. */
  warning?: string;
}

/**
 * Neighbours count in both directions. The second 0 makes "90" a step like "01".
 */
const ROWS = ['01234567890', 'abcdefghijklmnopqrstuvwxyz', 'qwertyuiopasdfghjklzxcvbnm'];

/** "abcdefgh12345678", "qwertyuiopasdfgh", "secretsecretsecret". */
function isPattern(token: string): boolean {
  const text = token.toLowerCase();
  const half = Math.floor(text.length / 2);
  // A repeated text equals itself shifted by its period: "secretsecretsecret" without its first 6
  // characters is the same as without its last 6.
  for (let period = 1; period <= half; period++) if (text.slice(period) === text.slice(0, -period)) return true;
  const isStep = (pair: string) =>
    pair[0] === pair[1] || ROWS.some((row) => row.includes(pair) || row.includes(pair[1]! + pair[0]!));
  // "abcdefgh12345678" has 15 pairs, of which only "h1" is no step: 14 is more than half of 16, so
  // it is a pattern.
  const steps = Array.from({ length: text.length - 1 }, (_, at) => text.slice(at, at + 2)).filter(isStep);
  return steps.length > half;
}

/** Refuses tokens that could be guessed. */
export function validateTokenEntropy(token: string): TokenEntropyResult {
  if (token.length < MIN_TOKEN_LENGTH) {
    const lengths = `${token.length} chars, minimum ${MIN_TOKEN_LENGTH}`;
    return tell({ ok: false, error: say('engine.server.tokenTooShort', { lengths }) });
  }
  const distinct = new Set(token).size;
  if (distinct === 1) return { ok: false, error: 'Token has zero entropy (single repeated character).' };
  if (distinct < FEW_CHARACTERS) {
    return {
      ok: true,
      warning: `Token has low entropy (${distinct} unique characters). Consider using a stronger token.`,
    };
  }
  if (!isPattern(token)) return { ok: true };
  return { ok: true, warning: 'Token is a run or a pattern, which is guessed first. Consider using a random one.' };
}

/**
 * SHA-256 gives 32 bytes for any text, so a token of the wrong length is unequal instead of making
 * timingSafeEqual throw.
 */
const digest = (text: string) => createHash('sha256').update(text).digest();

/** Takes the same time wherever the two differ; digests, since the comparison needs equal lengths. */
export const isSameToken = (given: string, expected: string): boolean =>
  timingSafeEqual(digest(given), digest(expected));
