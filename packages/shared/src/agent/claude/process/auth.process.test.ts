import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { startFakeAnthropic } from '@velto/test-kit/fake-anthropic-server';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it } from 'vitest';
import { addLlmConnection } from '../../../config/llm-connection-store.ts';
import type { LlmConnection } from '../../../config/llm-connections.ts';
import { saveConfig } from '../../../config/storage.ts';
import { getCredentialManager } from '../../../credentials/manager.ts';
import { ClaudeAuth } from './auth.ts';
import { runTurn, startClaudeFixture } from '../claude-fixture.ts';

const connect = (slug: string, authType: LlmConnection['authType'], baseUrl?: string) =>
  addLlmConnection({ slug, name: slug, providerType: 'anthropic', authType, ...(baseUrl ? { baseUrl } : {}) });

it('sends each conversation to its own connection, whichever agent was built last', async () => {
  const claude = await startClaudeFixture();
  const other = await startFakeAnthropic();
  freshConfigFolder();
  saveConfig({ workspaces: [], activeWorkspaceId: null });
  connect('first', 'api_key_with_endpoint', claude.fake.url);
  connect('second', 'api_key_with_endpoint', other.url);
  await getCredentialManager().setLlmApiKey('first', 'key-one');
  await getCredentialManager().setLlmApiKey('second', 'key-two');
  const agents = ['first', 'second'].map((connectionSlug) =>
    claude.createAgent({ connectionSlug }, { id: connectionSlug }),
  );
  // What the user has set up for the vendor's own program must not count here.
  const settings = {
    env: { ANTHROPIC_BASE_URL: 'http://127.0.0.1:9', ANTHROPIC_AUTH_TOKEN: 'x' },
    apiKeyHelper: 'echo y',
  };
  mkdirSync(join(homedir(), '.claude'), { recursive: true });
  writeFileSync(join(homedir(), '.claude/settings.json'), JSON.stringify(settings));
  for (const agent of agents) expect(await agent.postInit()).toEqual({ authInjected: true });
  for (const agent of agents) await runTurn(agent, 'Hello');

  rmSync(join(homedir(), '.claude/settings.json'));
  const keys = (requests: typeof other.requests) =>
    requests.map(({ headers }) => `${headers['x-api-key']} ${headers.authorization}`);
  expect([keys(claude.fake.requests), keys(other.requests)]).toEqual([['key-one undefined'], ['key-two undefined']]);
  await claude.dispose();
  await other.close();
});

it.each<[string, LlmConnection['authType'], string | undefined, Record<string, string>]>([
  [
    'a server that asks for no key',
    'none',
    'http://127.0.0.1:1',
    { ANTHROPIC_BASE_URL: 'http://127.0.0.1:1', ANTHROPIC_API_KEY: 'not-needed' },
  ],
  ['the environment', 'environment', undefined, { ANTHROPIC_API_KEY: 'inherited', ANTHROPIC_AUTH_TOKEN: 'inherited' }],
])('gives a connection to %s what it needs', async (_name, authType, baseUrl, expected) => {
  freshConfigFolder();
  saveConfig({ workspaces: [], activeWorkspaceId: null });
  connect('one', authType, baseUrl);
  const auth = new ClaudeAuth('one');
  expect(await auth.resolve()).toEqual({ authInjected: true });
  const inherited = { ANTHROPIC_API_KEY: 'inherited', ANTHROPIC_AUTH_TOKEN: 'inherited', PATH: '/bin' };
  expect(auth.apply(inherited)).toEqual({ PATH: '/bin', ...expected });
});
