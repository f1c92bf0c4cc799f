/*
 * Makes the random values that protect a sign-in.
 */
import { createHash, randomBytes } from 'node:crypto';

interface PkcePair {
  codeVerifier: string;
  codeChallenge: string;
}

/** A verifier and its S256 challenge (RFC 7636). */
export function generatePKCE(): PkcePair {
  // 32 bytes become 43 characters without padding, the shortest verifier that the standard allows.
  const codeVerifier = randomBytes(32).toString('base64url');
  const codeChallenge = createHash('sha256').update(codeVerifier, 'ascii').digest('base64url');
  return { codeVerifier, codeChallenge };
}

export const generateState = (): string => randomBytes(32).toString('hex');
