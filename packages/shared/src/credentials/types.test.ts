/*
 * Checks that a credential id and its account key convert into each other. Ids with a whole scope
 * make the round trip unchanged, ids with a part missing fall to the global key, and keys with an
 * unknown type or a wrong number of parts give null.
 */
import { describe, expect, test } from 'vitest';
import { accountToCredentialId, credentialIdToAccount, type CredentialId } from './types.ts';

const scoped: [CredentialId, string][] = [
  [{ type: 'anthropic_api_key' }, 'anthropic_api_key::global'],
  [{ type: 'llm_oauth', connectionSlug: 'claude-max' }, 'llm_oauth::claude-max'],
  [{ type: 'workspace_oauth', workspaceId: 'ws_1' }, 'workspace_oauth::ws_1'],
  [{ type: 'source_env', workspaceId: 'notes', sourceId: 'github' }, 'source_env::notes::github'],
  [{ type: 'messaging_bearer', workspaceId: 'ws_1', name: 'telegram' }, 'messaging_bearer::ws_1::telegram'],
  [{ type: 'trigger_secret', workspaceId: 'ws_1', name: 't1' }, 'trigger_secret::ws_1::t1'],
];

test.each(scoped)('%j is kept as %s and found again', (id, account) => {
  expect(credentialIdToAccount(id)).toBe(account);
  expect(accountToCredentialId(account)).toEqual(id);
});

// The key holds no more than the type here, so the fields that were given do not come back:
// `workspaceId: 'notes'` alone ends as `source_oauth::global`. An LLM type takes a single scope
// part, so its `global` is read back as a connection slug.
describe('ids without their whole scope', () => {
  test.each([
    [{ type: 'llm_api_key' }, 'llm_api_key::global', { type: 'llm_api_key', connectionSlug: 'global' }],
    [{ type: 'source_oauth', workspaceId: 'notes' }, 'source_oauth::global', { type: 'source_oauth' }],
    [{ type: 'trigger_secret', name: 't1' }, 'trigger_secret::global', { type: 'trigger_secret' }],
  ] as [CredentialId, string, CredentialId][])('%j', (id, account, listed) => {
    expect(credentialIdToAccount(id)).toBe(account);
    expect(accountToCredentialId(account)).toEqual(listed);
  });

  test.each(['', 'unknown::x', 'llm_oauth', 'llm_oauth::a::b', 'source_env::notes', 'claude_oauth::x'])(
    'refuses the account %j',
    (account) => expect(accountToCredentialId(account)).toBeNull(),
  );
});
