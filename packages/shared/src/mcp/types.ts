/** How an MCP source is reached. */
export type McpServerConfig =
  | { type: 'stdio'; command: string; args?: string[]; env?: Record<string, string> }
  | { type: 'http' | 'sse'; url: string; headers?: Record<string, string> };

/** A tool as backends register it with their model. */
export interface ProxyToolDef {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
}

export interface PoolToolResult {
  content: string;
  isError: boolean;
  /** Only when the source could not be reached or called. */
  sourceSlug?: string;
}

export const buildProxyToolName = (slug: string, toolName: string): string => `mcp__${slug}__${toolName}`;

/** A slug never contains "__"; the name of a tool may. */
export function splitProxyToolName(proxyName: string): { slug: string; toolName: string } | null {
  const [, slug, toolName] = /^mcp__(.+?)__(.+)$/s.exec(proxyName) ?? [];
  return slug && toolName ? { slug, toolName } : null;
}

/** How long a tool may stay silent. The libraries' own limits would cut off tools that still work. */
export const TOOL_SILENCE_LIMIT_MS = 30 * 60_000;
