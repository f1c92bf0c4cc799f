import type { McpSdkServerConfigWithInstance } from '@anthropic-ai/claude-agent-sdk';
import { failedWith } from '@velto/core/refusal';
import { lazyModule } from '../../utils/lazy-module.ts';
import type { SourcePool } from '../backend/types.ts';
import { toInputSchema } from './tools/input-schema.ts';

// Two hundred modules, for chats with sources only.
const loadServer = lazyModule<typeof import('@modelcontextprotocol/sdk/server/index.js')>(
  '@modelcontextprotocol/sdk/server/index.js',
);
const loadTypes = lazyModule<typeof import('@modelcontextprotocol/sdk/types.js')>('@modelcontextprotocol/sdk/types.js');

/** One in-process server per connected source; its tools run through the session's pool. */
export function createSourceProxyServers(pool: SourcePool): Record<string, McpSdkServerConfigWithInstance> {
  const servers = pool.getConnectedSlugs().flatMap((slug) => {
    const tools = pool.getTools(slug);
    return tools.length > 0 ? [[slug, proxyServer(pool, slug, tools)] as const] : [];
  });
  return Object.fromEntries(servers);
}

/** The SDK's own way to define tools takes no JSON schema, and what is translated for it loses half of its meaning. */
function proxyServer(
  pool: SourcePool,
  slug: string,
  tools: ReturnType<SourcePool['getTools']>,
): McpSdkServerConfigWithInstance {
  const { Server } = loadServer();
  const { CallToolRequestSchema, ListToolsRequestSchema } = loadTypes();
  const name = `source-proxy-${slug}`;
  const server = new Server({ name, version: '1.0.0' }, { capabilities: { tools: {} } });
  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: tools.map((tool) => ({
      name: tool.name,
      description: tool.description || `Tool from ${slug}`,
      inputSchema: toInputSchema(tool.inputSchema),
    })),
  }));
  server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
    const { content, isError } = await pool.callTool(`mcp__${slug}__${params.name}`, params.arguments ?? {});
    const text = isError ? failedWith(content) : content;
    return { content: [{ type: 'text' as const, text }], ...(isError && { isError }) };
  });
  // All that the SDK does with it is to connect it.
  return { type: 'sdk', name, instance: server as unknown as McpSdkServerConfigWithInstance['instance'] };
}
