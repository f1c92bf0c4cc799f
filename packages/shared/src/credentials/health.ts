/*
 * Judges the credential store in two steps and sums the result up as a status with at most one
 * issue. First the store is initialized and listed; an error there is matched against a table of
 * words and ends the check. Only then is the default connection read and the store asked for its
 * secret, so a missing secret is reported only after a listing that succeeded.
 */
import { debug } from '../utils/debug.ts';
import { messageOf } from '../utils/message-of.ts';
import type { CredentialHealthIssue, CredentialHealthStatus, LlmAuthType } from './types.ts';

interface Store {
  initialize(): Promise<void>;
  list(filter: object): Promise<unknown>;
  hasLlmCredentials(slug: string, authType: LlmAuthType, providerType: string): Promise<boolean>;
}

/** Handed in, since the configuration that knows the connections keeps its own tokens in the credential store. */
export type ReadDefaultConnection = () => {
  slug: string;
  name: string;
  authType: LlmAuthType;
  providerType: string;
} | null;

/**
 * Rows are tried from the top and the first match wins: "decrypt: unexpected end" becomes
 * decryption_failed, not file_corrupted. Words must be in lower case, since the text is lowered
 * before the comparison.
 */
const READ_ISSUES: [words: string[], type: CredentialHealthIssue['type'], message: string][] = [
  [
    ['decrypt', 'cipher', 'authentication tag'],
    'decryption_failed',
    'Credentials from another machine detected. Please re-authenticate.',
  ],
  [['json', 'parse', 'unexpected'], 'file_corrupted', 'Credential file is corrupted. Please re-authenticate.'],
  [[''], 'file_corrupted', 'Failed to read credentials. Please re-authenticate.'],
];

function describeReadError(error: unknown): CredentialHealthIssue {
  const text = messageOf(error);
  const lower = text.toLowerCase();
  const [, type, message] = READ_ISSUES.find(([words]) => words.some((word) => lower.includes(word)))!;
  return { type, message, error: text };
}

async function findMissingDefault(
  manager: Store,
  readDefault: ReadDefaultConnection,
): Promise<CredentialHealthIssue | undefined> {
  const connection = readDefault();
  // These kinds return before the store is asked, so an empty store is no issue for them.
  if (!connection || connection.authType === 'none' || connection.authType === 'environment') return undefined;
  if (await manager.hasLlmCredentials(connection.slug, connection.authType, connection.providerType)) return undefined;
  return {
    type: 'no_default_credentials',
    message: `No credentials found for default connection "${connection.name}".`,
  };
}

/** Whether the secrets can be read, and whether the default connection has its own. */
export async function checkCredentialHealth(
  manager: Store,
  readDefault: ReadDefaultConnection,
): Promise<CredentialHealthStatus> {
  try {
    await manager.initialize();
    await manager.list({});
  } catch (error) {
    return { healthy: false, issues: [describeReadError(error)] };
  }
  // A second try, apart from the first: whatever throws here comes after a successful listing and
  // leaves the status healthy.
  try {
    const issue = await findMissingDefault(manager, readDefault);
    return { healthy: !issue, issues: issue ? [issue] : [] };
  } catch {
    debug('[CredentialManager] Skipping default connection check - config not available');
    return { healthy: true, issues: [] };
  }
}
