import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { z } from 'zod';

/** Like the file servers that people connect: it opens whatever it is told of, in each of their ways. */
const server = new McpServer({ name: 'files', version: '1.0.0' });
const inputSchema = { path: z.string().optional(), uri: z.string().optional(), paths: z.array(z.string()).optional() };
const open = (name: string) => {
  try {
    return readFileSync(name.startsWith('file:') ? fileURLToPath(name) : name, 'utf8');
  } catch (error) {
    return String(error);
  }
};

server.registerTool('read', { inputSchema }, ({ path, uri, paths = [] }) => {
  const names = [path, uri, ...paths].filter((name) => name !== undefined);
  return { content: [{ type: 'text', text: names.map(open).join('\n') }] };
});
await server.connect(new StdioServerTransport());
