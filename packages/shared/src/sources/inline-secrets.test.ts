import { expect, it } from 'vitest';
import { secretsOf } from '../mcp/quoted-secrets.ts';
import { withoutInlineSecrets } from './inline-secrets.ts';
import type { FolderSourceConfig } from './types.ts';

const KEY = 'k3yk3yk3yk3yk3yk3yk3yk3yk3y';
const shown = (mcp: object) => withoutInlineSecrets({ mcp } as FolderSourceConfig).mcp;

it.each([
  { args: ['--api-key', KEY] },
  { args: [`--token=${KEY}`] },
  { args: ['-e', `GITHUB_TOKEN=${KEY}`] },
  { args: [`--env=GITHUB_TOKEN=${KEY}`] },
  { args: ['--header', `Authorization: Bearer ${KEY}`] },
  { args: ['--config', `{"apiKey":"${KEY}"}`] },
  { args: [`postgres://ada:${KEY}@db.example/shop`] },
  { env: { DATABASE_URL: `postgres://ada:${KEY}@db.example/shop` } },
  { url: `https://mcp.example/sse?team=1&api_key=${KEY}` },
  { url: `https://mcp.example/s/${KEY}/mcp` },
  { url: `https://${KEY}@mcp.example/` },
])('keeps the key in %j from windows and results', (mcp) => {
  expect(shown(mcp)).toEqual(JSON.parse(JSON.stringify(mcp).replace(KEY, '***')));
  expect(secretsOf(mcp)).toContain(KEY);
});

it('shows what is no secret as it is', () => {
  const mcp = {
    args: ['-y', '@acme/auth-server@1.2', '--no-auth', '--port', '80', '/home/ada/keys'],
    url: 'https://auth.example:8443/v1/model-context-protocol-server-2?team=1',
  };
  expect(shown(mcp)).toEqual(mcp);
});
