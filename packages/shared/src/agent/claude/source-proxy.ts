import type { McpSdkServerConfigWithInstance } from '@anthropic-ai/claude-agent-sdk';
import { failedWith } from '@velto/core/refusal';
import { z } from 'zod';
import type { SourcePool } from '../backend/types.ts';
import { createSdkMcpServer, tool } from './sdk.ts';
import { jsonSchemaToInputShape } from './tools/input-schema.ts';

/** One in-process server per connected source; its tools run through the session's pool. */
export function createSourceProxyServers(pool: SourcePool): Record<string, McpSdkServerConfigWithInstance> {
  const servers = pool.getConnectedSlugs().flatMap((slug) => {
    const tools = pool.getTools(slug);
    return tools.length > 0 ? [[slug, proxyServer(pool, slug, tools)] as const] : [];
  });
  return Object.fromEntries(servers);
}

function proxyServer(pool: SourcePool, slug: string, tools: ReturnType<SourcePool['getTools']>) {
  return createSdkMcpServer({
    name: `source-proxy-${slug}`,
    version: '1.0.0',
    tools: tools.map(({ name, description, inputSchema }) => {
      // Given only the shape, the SDK would drop every argument that the source didn't declare.
      const input = z.looseObject(jsonSchemaToInputShape(inputSchema)) as unknown as Record<string, never>;
      return tool(name, description || `Tool from ${slug}`, input, async (args: Record<string, unknown>) => {
        const { content, isError } = await pool.callTool(`mcp__${slug}__${name}`, args);
        const text = isError ? failedWith(content) : content;
        return { content: [{ type: 'text' as const, text }], ...(isError && { isError }) };
      });
    }),
  });
}
