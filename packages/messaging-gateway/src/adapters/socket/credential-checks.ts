import type { MessagingTestResult } from '@velto/shared/protocol/messaging';
import { engineError, say } from '@velto/shared/i18n/say';

const TEST_TIMEOUT_MS = 15_000;

/** A header with anything else makes `fetch` fail with an error that repeats it. */
export const fitsHeader = (token: string): boolean => /^[!-~]+$/.test(token);

export function parseCredentialObject(name: string, stored: string | undefined): Record<string, unknown> {
  if (!stored) throw new Error(`${name} credentials are missing`);
  let value: unknown;
  try {
    value = JSON.parse(stored);
  } catch {
    throw engineError('engine.messaging.credentialsDamaged', { platform: name });
  }
  if (typeof value !== 'object' || !value) throw new Error(`${name} credentials must be a JSON object`);
  return { ...value };
}

/** Runs a credential test's request, and makes an answer of whatever goes wrong with it. */
export async function askPlatform(
  url: string,
  request: RequestInit,
  read: (response: Response) => Promise<MessagingTestResult>,
): Promise<MessagingTestResult> {
  try {
    return await read(await fetch(url, { ...request, signal: AbortSignal.timeout(TEST_TIMEOUT_MS) }));
  } catch (error) {
    return {
      success: false,
      error: (error instanceof Error && error.message) || say('engine.messaging.networkError').words,
    };
  }
}
