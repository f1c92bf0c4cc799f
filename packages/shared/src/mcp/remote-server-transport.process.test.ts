/*
 * Runs the client pool against real HTTP servers on the loopback address, to see how it copes with
 * restarts, answers that break off and servers that speak only the older protocol. The
 * hand-written server is shared: the name of the called tool picks a normal answer or a broken
 * one, and a set of session ids is all it remembers. The last test sets up its own server with the
 * library's older transport. Every test has to connect anew, because afterEach disconnects the
 * pool and closes the shared server.
 */
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { SSEServerTransport } from '@modelcontextprotocol/sdk/server/sse.js';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { afterEach, expect, it } from 'vitest';
import { McpClientPool } from './pool.ts';

const content = [
  { type: 'text', text: 'downloaded' },
  { type: 'resource', resource: { uri: 'repo://notes.md', text: '# Herons' } },
  { type: 'resource_link', uri: 'https://tracker.example/7', name: 'Issue 7' },
];
const READ = 'downloaded\n[repo://notes.md]\n# Herons\n[Issue 7] https://tracker.example/7';
/**
 * None of these sends a JSON-RPC result. The keys serve both as names of tools and as the cases of
 * the test below.
 */
const ANSWERS: Record<string, (response: ServerResponse) => unknown> = {
  // A line that starts with a colon is a comment in an event stream, so this stream ends properly
  // without having carried a message.
  end: (response) => response.end(': at work\n\n'),
  // Destroying waits for the write's callback, so that the client has a response under way when
  // the connection breaks.
  break: (response) => response.write(': at work\n\n', () => response.destroy()),
  // Its client is to ask for the rest, which this server doesn't know of.
  promise: (response) => response.end('retry: 1\nid: 1\ndata:\n\n'),
};

const knownSessions = new Set<string>();
const server = createServer(async (request, response) => {
  // This also turns away the GET with which a client opens or resumes a stream, so what `promise`
  // announces can't be fetched.
  if (request.method !== 'POST') return void response.writeHead(400).end();
  const { id, method, params } = JSON.parse((await request.toArray()).join(''));
  const session = method === 'initialize' ? crypto.randomUUID() : String(request.headers['mcp-session-id']);
  if (method === 'initialize') knownSessions.add(session);
  // A request without the header looks up the text "undefined" and ends here too, as does one
  // whose session was cleared.
  if (!knownSessions.has(session)) return void response.writeHead(400).end('No valid session ID provided');
  // Notifications carry no id and get no result, only this empty 202.
  if (id === undefined) return void response.writeHead(202).end();
  response.writeHead(200, { 'content-type': 'text/event-stream', 'mcp-session-id': session });
  const answer = ANSWERS[params?.name];
  if (answer) return void answer(response);
  const tools = ['read', ...Object.keys(ANSWERS)].map((name) => ({ name, inputSchema: { type: 'object' } }));
  const greeting = { protocolVersion: params?.protocolVersion, serverInfo: { name: 'notes', version: '1' } };
  // One object answers both initialize and tools/list, as each reads just the fields it knows.
  const result = method === 'tools/call' ? { content } : { ...greeting, capabilities: { tools: {} }, tools };
  response.end(`data: ${JSON.stringify({ jsonrpc: '2.0', id, result })}\n\n`);
});
const pool = new McpClientPool();
const call = (tool: string) => pool.callTool(`mcp__notes__${tool}`, {});

async function connect(): Promise<void> {
  // Port 0 lets the system pick a free one, so the address is known only after `listening`.
  if (!server.listening) await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`;
  expect(await pool.sync({ notes: { type: 'http', url } })).toEqual([]);
}

afterEach(async () => {
  await pool.disconnectAll();
  // close() alone lets running responses go on, so the connections still open are cut as well.
  server.close().closeAllConnections();
});

it('gives the files and links of an answer, also after the server has restarted', async () => {
  await connect();
  expect(await call('read')).toEqual({ content: READ, isError: false });
  // Without its sessions the server answers the next calls with 400, as one would after a restart.
  // Ten calls at once meet that together, and each must still get its result.
  knownSessions.clear();
  const answers = await Promise.all(Array.from({ length: 10 }, () => call('read')));
  expect(answers).toEqual(Array(10).fill({ content: READ, isError: false }));
});

it.each(Object.keys(ANSWERS))('says so when the answer never comes, instead of waiting for it: %s', async (tool) => {
  await connect();
  expect(await call(tool)).toMatchObject({ isError: true, content: expect.stringContaining('connection broke') });
});

it.each(['sse', 'http'] as const)('reaches a server that knows only the older way, set as %s', async (type) => {
  const streams = new Map<string, SSEServerTransport>();
  let token = 'first';
  // `await using` closes this server when the test ends, also when an expectation fails.
  await using older = createServer(async (request, response) => {
    const url = new URL(request.url!, 'http://server');
    // The token is compared on each request, so changing it later locks out a client that was
    // already connected.
    if (request.headers.authorization !== token) return void response.writeHead(401).end();
    if (request.method === 'POST') {
      const stream = streams.get(url.searchParams.get('sessionId')!);
      // An initialize sent in today's way has no sessionId and gets this 404, the refusal after
      // which RemoteServerTransport opens the event stream.
      return void (stream ? stream.handlePostMessage(request, response) : response.writeHead(404).end());
    }
    const stream = new SSEServerTransport('/messages', response);
    streams.set(stream.sessionId, stream);
    const notes = new McpServer({ name: 'notes', version: '1' });
    notes.registerTool('read', {}, () => ({ content: [{ type: 'text', text: 'older' }] }));
    // Cuts the connection during its own call and never settles, so the caller can learn of the
    // end only from the broken stream.
    notes.registerTool('leave', {}, () => new Promise(() => older.closeAllConnections()));
    await notes.connect(stream);
  });
  await once(older.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(older.address() as AddressInfo).port}/sse`;
  expect(await pool.sync({ notes: { type, url, headers: { authorization: token } } })).toEqual([]);
  expect(await call('read')).toEqual({ content: 'older', isError: false });
  expect(await call('leave')).toMatchObject({ isError: true });
  expect(await call('read')).toEqual({ content: 'older', isError: false });
  // The stream stays open, but messages to its session now get a 404; the next call has to succeed
  // all the same.
  streams.clear();
  expect(await call('read')).toEqual({ content: 'older', isError: false });
  token = 'second';
  expect(await call('read')).toMatchObject({ isError: true, content: expect.stringContaining('HTTP 401') });
  await pool.disconnectAll();
  // The disposal of the server waits until its connections have ended, and an open event stream
  // would hold it up.
  older.closeAllConnections();
});
