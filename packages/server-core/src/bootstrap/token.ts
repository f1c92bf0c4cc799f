import { createHash, timingSafeEqual } from 'node:crypto';
import { say } from '@velto/shared/i18n/say';
import { tell } from '@velto/shared/i18n/tell';

export const MIN_TOKEN_LENGTH = 16;
const FEW_CHARACTERS = 8;

export interface TokenEntropyResult {
  ok: boolean;
  error?: string;
  /** The token is accepted, but weak. */
  warning?: string;
}

/** Refuses tokens that could be guessed. */
export function validateTokenEntropy(token: string): TokenEntropyResult {
  if (token.length < MIN_TOKEN_LENGTH) {
    const lengths = `${token.length} chars, minimum ${MIN_TOKEN_LENGTH}`;
    return tell({ ok: false, error: say('engine.server.tokenTooShort', { lengths }) });
  }
  const distinct = new Set(token).size;
  if (distinct === 1) return { ok: false, error: 'Token has zero entropy (single repeated character).' };
  if (distinct >= FEW_CHARACTERS) return { ok: true };
  return {
    ok: true,
    warning: `Token has low entropy (${distinct} unique characters). Consider using a stronger token.`,
  };
}

const digest = (text: string) => createHash('sha256').update(text).digest();

/** Takes the same time wherever the two differ; digests, since the comparison needs equal lengths. */
export const isSameToken = (given: string, expected: string): boolean =>
  timingSafeEqual(digest(given), digest(expected));
