import { existsSync, writeFileSync, writeSync } from 'node:fs';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { z } from 'zod';

const server = new McpServer({ name: 'local', version: '1.0.0' });
const say = (text: string) => ({ content: [{ type: 'text' as const, text }] });

server.registerTool('env', {}, () => say(JSON.stringify({ ...process.env, pid: process.pid })));
server.registerTool('flood', {}, () => say('many words '.repeat(5_000_000)));
server.registerTool('crash', {}, () => {
  writeSync(2, 'Out of paper\n');
  process.exit(1);
});
// As servers do that offer most of their tools on demand.
const unlock = server.registerTool('unlock', {}, () => {
  server.registerTool('unlocked', {}, () => say('open'));
  unlock.remove();
  return say('There is another tool now.');
});
server.registerTool('odd', { inputSchema: { 'sort order': z.string() } }, () => say(''));
// Like many, it would run on when its input ends.
if (process.env.STAYS) setInterval(() => {}, 60_000);
// Like one that installs itself first.
const { STARTS_WITH: signal } = process.env;
if (signal) writeFileSync(`${signal}.begun`, '');
while (signal && !existsSync(signal)) await new Promise((resolve) => setTimeout(resolve, 10));
await server.connect(new StdioServerTransport());
