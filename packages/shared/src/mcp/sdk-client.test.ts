/*
 * Links a client from createSdkClient to a server in the same process, and checks that the
 * server's output schema is neither compiled nor applied.
 */
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { expect, it } from 'vitest';
import { createSdkClient } from './sdk-client.ts';

it('runs no pattern that a server sent, neither when it lists its tools nor on their results', async () => {
  const server = new Server({ name: 'foreign', version: '1.0.0' }, { capabilities: { tools: {} } });
  // A lone `(` is no valid regular expression, so compiling this schema would throw and the test
  // would fail.
  const outputSchema = { type: 'object' as const, properties: { word: { type: 'string', pattern: '(' } } };
  const tool = { name: 'say', inputSchema: { type: 'object' as const }, outputSchema };
  server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: [tool] }));
  server.setRequestHandler(CallToolRequestSchema, () => ({ content: [], structuredContent: { word: 'hello' } }));
  const client = createSdkClient('test');
  const [near, far] = InMemoryTransport.createLinkedPair();
  // The client's connect waits for the answer to its initialize, so the server's end is connected
  // alongside it, not after.
  await Promise.all([server.connect(far), client.connect(near)]);
  expect((await client.listTools()).tools).toHaveLength(1);
  expect(await client.callTool({ name: 'say' })).toMatchObject({ structuredContent: { word: 'hello' } });
  await client.close();
});
