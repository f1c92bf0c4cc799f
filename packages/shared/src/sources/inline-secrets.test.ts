import { expect, it } from 'vitest';
import { secretsOf } from '../mcp/quoted-secrets.ts';
import { withoutInlineSecrets } from './inline-secrets.ts';
import type { FolderSourceConfig } from './types.ts';

const KEY = 'k3yk3yk3yk3yk3yk3yk3yk3yk3y';
const ANY_KEY = new RegExp(`(?:ghp_|p&;)?${KEY}|8b1f3c52[\\w-]+`);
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
  { url: 'https://mcp.example/s/8b1f3c52-0d7e-4f6a-9b1c-2f0a4c5d6e7f/mcp' },
  { args: ['server', KEY] },
  { args: ['--pass', KEY] },
  { args: ['-u', `ada:${KEY}`] },
  { args: [`https://store.example/file?sv=1&sig=${KEY}`] },
  { args: ['-k', `ghp_${KEY}`] },
  { url: `https://mcp.example/sse?k=ghp_${KEY}` },
  { args: ['-c', `serve --token ${KEY} --port 80`] },
  { args: [`--password=p&;${KEY}`] },
])('keeps the key in %j from windows and results', (mcp) => {
  expect(shown(mcp)).toEqual(JSON.parse(JSON.stringify(mcp).replace(ANY_KEY, '***')));
  expect(secretsOf(mcp)).toContain(ANY_KEY.exec(JSON.stringify(mcp))![0]);
});

it('shows none of several cookies', () => {
  expect(JSON.stringify(shown({ args: ['--header', `Cookie: team=1; id=${KEY}`] }))).not.toContain(KEY);
});

const KEYS = ['k3yk3y', 'Zx81!pq', 'p4ss/w0rd', 'hunter2', 'opensesame', 'pa@ss:w0rd', 'aGVsbG8gd29ybGQ='];

it.each([
  (key: string) => ['server', '-p', key],
  (key: string) => ['server', `-p${key}`],
  (key: string) => ['server', `CREDS=${key}`],
  (key: string) => ['server', '--header', `X-Team-Thing: ${key}`],
  (key: string) => ['server', '--config', `{\\"a\\":\\"${key}\\"}`],
  (key: string) => ['server', '--database', `host=db user=ada password=${key}`],
  (key: string) => ['server', '--endpoint', `Endpoint=sb://bus.example/;SharedAccessKey=${key}`],
  (key: string) => [`ada:${key}@tcp(db:3306)/shop`],
  (key: string) => [`redis://:${key}@cache:6379/0`],
  (key: string) => [`https://store.example/file?sv=1&code=${key}`],
  (key: string) => [`https://store.example/file#${key}`],
])('shows no key that no name tells of: %s', (line) => {
  for (const key of KEYS) expect(JSON.stringify(shown({ args: line(key) }))).not.toContain(key.slice(-5));
});

it.each([
  ['-y', '@acme/auth-server@1.2', '--no-auth', '--folder', '1aB2cD3eF4gH5iJ6kL7mN8oP9q', '/home/ada/keys'],
  [
    'run',
    '-i',
    '--rm',
    '-e',
    'GITHUB_TOKEN',
    'ghcr.io/acme/context7-mcp',
    '--mount',
    'type=bind,src=/home/ada,dst=/data',
  ],
  ['--directory', '/opt/weather', 'run', 'weather.py', '--port', '8080', '--transport', 'stdio'],
  ['--from', 'git+https://github.com/acme/garden', 'garden', 'start-mcp-server', '--logLevel', 'debug'],
  ['-y', 'mcp-remote', 'https://auth.example:8443/v1/model-context-protocol-server-2?team=1'],
])('shows %s %s … as it is', (...args) => {
  expect(shown({ args })).toEqual({ args });
});
