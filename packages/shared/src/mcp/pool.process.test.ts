/*
 * Runs McpClientPool, McpPoolServer and the connection checks against real child processes and
 * loopback HTTP servers, with stub clients where only the pool's own decisions matter. Most tests
 * share one pool and one session folder, so after each of them all sources are disconnected and
 * faked timers and stubbed variables undone. The env tool of the local server answers with its
 * variables and its process id, by which a test tells whether a process was kept or replaced.
 */
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { afterAll, afterEach, expect, it, vi } from 'vitest';
import { VeltoMcpClient } from './client.ts';
import { McpPoolServer } from './pool-server.ts';
import { McpClientPool } from './pool.ts';
import { validateMcpConnection, validateStdioMcpConnection } from './validation.ts';

const sessionPath = mkdtempSync(join(tmpdir(), 'pool-'));
const local = {
  type: 'stdio',
  command: process.execPath,
  args: [join(import.meta.dirname, 'local-server-fixture.ts')],
};
const pool = new McpClientPool({ sessionPath });
const serverEnv = async () => JSON.parse((await pool.callTool('mcp__local__env', {})).content);

/** It can't be written to any longer when it says why. */
const ENDS_AT_ONCE = "fs.closeSync(0); setTimeout(() => process.exit(console.error('The key is missing')), 200)";

const toolNames = () => pool.getProxyToolDefs().map(({ name }) => name);

afterEach(async () => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  await pool.disconnectAll();
});
afterAll(() => rmSync(sessionPath, { recursive: true }));

it('starts a local server once, without the secrets of the host, and again after a crash', async () => {
  vi.stubEnv('GITHUB_TOKEN', 'host');
  vi.stubEnv('VELTO_SERVER_TOKEN', 'host');
  vi.stubEnv('VELTO_WH_CHAT_URL', 'host');
  const servers = {
    local: { ...local, env: { NPM_TOKEN: 'own' } },
    session: local,
    gone: { ...local, command: 'no-such' },
  };
  // The second sync finds the entries that the first has just made, with equal configs, and waits
  // for the same ready promises. So nothing starts twice, and both name gone as failed.
  expect(await Promise.all([pool.sync(servers), pool.sync(servers)])).toEqual([['gone'], ['gone']]);
  // session has a working config, yet it is neither connected nor failed: sync drops the slugs in
  // BUILT_IN_MCP_SERVERS before it connects anything.
  expect(toolNames()).toEqual(['env', 'flood', 'crash', 'unlock'].map((tool) => `mcp__local__${tool}`));
  const env = await serverEnv();
  // All three stubbed variables have the value host, so one look at the values finds whichever of
  // them got through.
  expect(Object.values(env)).not.toContain('host');
  expect(env.NPM_TOKEN).toBe('own');
  await pool.sync(servers);
  expect((await serverEnv()).pid).toBe(env.pid);
  const crashed = { isError: true, sourceSlug: 'local', content: expect.stringContaining('Out of paper') };
  expect(await pool.callTool('mcp__local__crash', {})).toMatchObject(crashed);
  expect((await serverEnv()).pid).not.toBe(env.pid);
});

it('offers what a server has now from the next turn on, also after it was started again', async () => {
  await pool.sync({ local });
  const before = toolNames();
  await pool.callTool('mcp__local__unlock', {});
  // The config is equal, so connect keeps the client and its process. It reads the tools again
  // only because the client's hasOtherTools is set.
  await pool.sync({ local });
  expect(toolNames()).toContain('mcp__local__unlocked');
  expect(toolNames()).not.toContain('mcp__local__unlock');
  expect(await pool.callTool('mcp__local__unlocked', {})).toEqual({ content: 'open', isError: false });
  // With true the server rests again before sync, which then keeps the tools listed earlier,
  // unlocked among them. With false it is still running, so sync asks it and gets the tools of a
  // fresh start.
  for (const isLeftAlone of [true, false]) {
    await pool.rest();
    await pool.callTool('mcp__local__env', {});
    // What rests is not started only to be asked.
    if (isLeftAlone) await pool.rest();
    await pool.sync({ local });
    expect(toolNames().includes('mcp__local__unlocked')).toBe(isLeftAlone);
  }
  // Sorted on both sides, because keepOrder puts names that the previous list lacks at the end, so
  // a tool that comes back need not get its old place.
  expect(toolNames().toSorted()).toEqual(before.toSorted());
}, 60_000);

it('waits for a local server that takes minutes to start', async () => {
  const signal = join(sessionPath, 'installed');
  // Only setTimeout is faked. The loop below waits on setImmediate, which has to stay real while
  // the child process gets going; the four minutes then pass during its start and not before it.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const connected = pool.sync({ local: { ...local, env: { STARTS_WITH: signal } } });
  while (!existsSync(`${signal}.begun`)) await new Promise(setImmediate);
  vi.advanceTimersByTime(4 * 60_000);
  writeFileSync(signal, '');
  expect(await connected).toEqual([]);
});

it('strikes out the secrets that a server quotes, and leaves its settings', async () => {
  // 1,507 characters with a quote in them, which JSON escapes in the answer of the env tool, so
  // the token has to be recognised in that form too.
  const token = `tok"en-${'0123456789'.repeat(150)}`;
  // PROJECT_KEY and KEY_FILE have KEY in their names but hold no secret, and must come back
  // unchanged.
  const env = { API_TOKEN: token, PROJECT_KEY: 'PLATFORM', KEY_FILE: '/etc/keys/service.pem' };
  await pool.sync({ local: { ...local, env } });
  expect(await serverEnv()).toMatchObject({ ...env, API_TOKEN: '[REDACTED]' });
  // More than is kept of it, so that the first is cut in two.
  const args = ['-e', 'for (let i = 0; i < 9; i++) console.error("Refused:", process.env.API_TOKEN)'];
  // Each line has 9 characters before the token and a line break after it: 1,517 in all, and
  // 13,653 for the nine.
  const { error } = await validateStdioMcpConnection({ command: process.execPath, args, env });
  expect(error).toContain('Refused: [REDACTED]');
  expect(error).not.toContain('0123456789');
});

it('strikes out the token that a remote server refuses', async () => {
  // Quotes the query and the authorization header in its 401, so both secrets are in the error
  // text unless they are struck out.
  await using server = createServer(({ url, headers }, response) =>
    response.writeHead(401).end(`${url} ${headers.authorization}`),
  );
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const mcpUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp?api_key=key-0123456789`;
  const { error, errorType } = await validateMcpConnection({ mcpUrl, mcpAccessToken: 'token-0123456789' });
  expect([errorType, error]).toEqual(['needs-auth', expect.stringContaining('api_key=[REDACTED] Bearer [REDACTED]')]);
});

it('ends a resting local server with its launcher, but not in a call, and starts it again for the next', async () => {
  // sh takes the command as $0 and the fixture as $1. The exit after it keeps the shell from
  // replacing itself with the server, which is thus a grandchild that has to end along with its
  // launcher.
  const args = ['-c', '"$0" "$1"; exit', local.command, ...local.args];
  await pool.sync({ local: { type: 'stdio', command: 'sh', args, env: { STAYS: '1' } } });
  const { pid } = await serverEnv();
  await pool.rest();
  // Signal 0 only tests whether a process exists, and ESRCH says that it is gone.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'));
  const call = serverEnv();
  // Gives the call a turn to get under way, so that rest falls into the middle of it.
  await new Promise(setImmediate);
  await pool.rest();
  expect((await call).pid).not.toBe(pid);
});

it('leaves a file and a short text of an answer of 55 MB', async () => {
  await pool.sync({ local });
  const { content, isError } = await pool.callTool('mcp__local__flood', {});
  expect([isError, content.length < 3_000]).toEqual([false, true]);
  expect(statSync(/saved to: (.+)/.exec(content)![1]!).size).toBe(55_000_000);
});

it('waits for a tool as long as it reports progress', async () => {
  const instance = new McpServer({ name: 'slow', version: '1.0.0' });
  instance.registerTool('work', {}, async ({ _meta, sendNotification }) => {
    // Eight steps of five minutes make 40 minutes of faked time, with a report after each step.
    for (let progress = 0; progress < 8; progress++) {
      await vi.advanceTimersByTimeAsync(5 * 60_000);
      await sendNotification({
        method: 'notifications/progress',
        params: { progressToken: _meta!.progressToken!, progress },
      });
    }
    return { content: [{ type: 'text', text: 'done' }] };
  });
  await pool.sync({}, { slow: { type: 'sdk', instance } });
  // Faked only now, so that connecting runs on real time. From here on the tool itself moves the
  // clock.
  vi.useFakeTimers();
  expect(await pool.callTool('mcp__slow__work', {})).toEqual({ content: 'done', isError: false });
});

it('offers its tools over HTTP, but not to web pages', async () => {
  await pool.sync({ local });
  const server = new McpPoolServer(pool);
  const url = await server.start();
  const client = new VeltoMcpClient({ transport: 'http', url });
  try {
    expect((await client.listTools())[0]?.name).toBe('local__env');
    expect(await client.callTool('local__nothing', {})).toMatchObject({ isError: true });
    // Any Origin header is answered with 403, whatever its value, and the check reports that as
    // needs-auth.
    const fromPage = await validateMcpConnection({ mcpUrl: url, mcpHeaders: { Origin: 'https://example.com' } });
    expect(fromPage).toMatchObject({ errorType: 'needs-auth', error: expect.stringContaining('HTTP 403') });
  } finally {
    await client.close();
    await server.stop();
  }
});

it.each([
  [local, 'Server has 1 invalid property name(s) in 1 tool(s): odd.'],
  [{ command: 'no-such' }, 'Command not found: "no-such".'],
  [{ command: process.execPath, args: ['-e', ENDS_AT_ONCE] }, 'The key is missing'],
  [
    { command: process.execPath, args: ['-e', 'process.stdin.resume()'], timeout: 1_000 },
    'MCP initialize not acknowledged',
  ],
])('says what is wrong with a local server (%#)', async (server, reason) => {
  expect((await validateStdioMcpConnection(server)).error).toContain(reason);
});

it('keeps the order of tools that their server lists in another one', async () => {
  const listing = (...names: string[]) => ({
    listTools: async () => names.map((name) => ({ name, inputSchema: { type: 'object' as const } })),
    callTool: vi.fn(),
    close: async () => {},
  });
  await pool.registerClient('s', listing('b', 'a'));
  // The replaced client's list gives b place 0 and a place 1. c is unknown and gets 2, the size of
  // that list, so it goes last although its server names it first.
  await pool.registerClient('s', listing('c', 'a', 'b'));
  expect(toolNames()).toEqual(['mcp__s__b', 'mcp__s__a', 'mcp__s__c']);
});

it.each([
  ['HTTP 401: Streamable HTTP error', 2],
  ['MCP error -32603: the mail service answered HTTP 401: Unauthorized', 1],
])('repeats a call only when the source itself refused it: %s', async (message, attempts) => {
  const renewing = new McpClientPool({ onUnauthorized: async () => true });
  const callTool = vi.fn().mockRejectedValue(new Error(message));
  const listTools = async () => [{ name: 'send', inputSchema: { type: 'object' as const } }];
  await renewing.registerClient('mail', { listTools, callTool, close: async () => {} });
  await renewing.callTool('mcp__mail__send', {});
  // callTool rejects each time, so 2 is the first attempt and the single repeat that isRepeat
  // allows. isUnauthorized looks at the start of a message, hence 1 for the second row, where HTTP
  // 401 comes later.
  expect(callTool).toHaveBeenCalledTimes(attempts);
});
