import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { z } from 'zod';
import { executeApiTool, failure, type Outcome } from './execute.ts';
import { readSources, type BridgeSource } from './source.ts';
import { ApiCallSchema, createTools, toolNameOf } from './tools.ts';

/** Standard output belongs to the protocol. */
const say = (line: string) => void process.stderr.write(`${line}\n`);

function exit(code: number, line: string): never {
  say(line);
  process.exit(code);
}

function readOption(name: string): string | undefined {
  const args = process.argv.slice(2);
  const index = args.slice(0, -1).lastIndexOf(name);
  return index < 0 ? undefined : args[index + 1];
}

function loadSources(): BridgeSource[] {
  const path = readOption('--config') ?? exit(1, 'Usage: bridge-mcp-server --config <path> [--session <path>]');
  try {
    return readSources(path);
  } catch (error) {
    return exit(1, `Failed to load config from ${path}: ${String(error)}`);
  }
}

async function callTool(sources: BridgeSource[], name: string, args: unknown): Promise<Outcome> {
  const source = sources.findLast((candidate) => toolNameOf(candidate) === name);
  if (!source) return failure(`Unknown tool: ${name}`);
  const call = ApiCallSchema.safeParse(args);
  if (!call.success) return failure(`Request failed: ${z.prettifyError(call.error)}`);
  return executeApiTool(source, call.data, readOption('--session'));
}

async function main(): Promise<void> {
  for (const signal of ['SIGTERM', 'SIGINT']) {
    process.on(signal, () => exit(0, `Bridge server received ${signal}, shutting down gracefully`));
  }
  process.on('unhandledRejection', (reason) => say(`Unhandled promise rejection in bridge server: ${String(reason)}`));
  const sources = loadSources();
  if (sources.length === 0) exit(1, 'No sources configured');

  const server = new Server({ name: 'velto-agent-api-bridge', version: '0.3.1' }, { capabilities: { tools: {} } });
  server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: createTools(sources) }));
  server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
    const { text, ...flags } = await callTool(sources, params.name, params.arguments);
    return { content: [{ type: 'text', text }], ...flags };
  });
  await server.connect(new StdioServerTransport());
  say(`Bridge MCP Server started with ${sources.length} API sources`);
}

main().catch((error: unknown) => exit(1, `Fatal error: ${String(error)}`));
