import type { Tool } from '@modelcontextprotocol/sdk/types.js';
import { findInvalidProperties } from './property-names.ts';
import { buildProxyToolName, type ProxyToolDef } from './types.ts';

const MAX_DESCRIPTION_LENGTH = 8_000;
const MAX_SCHEMA_LENGTH = 100_000;
const MAX_TOOLS = 500;
const TOOL_NAME = /^[\w./-]{1,128}$/;

function isSound({ name, inputSchema }: Tool): boolean {
  try {
    const isSmall = JSON.stringify(inputSchema).length <= MAX_SCHEMA_LENGTH;
    const hasValidNames = findInvalidProperties(inputSchema).every(({ path, key }) => path !== key);
    return TOOL_NAME.test(name) && isSmall && hasValidNames;
  } catch {
    // Nested deeper than the stack.
    return false;
  }
}

/** Every request to the model carries the tools: a single one that its provider refuses would end the whole chat. */
export function selectOfferedTools(listed: Tool[], onRefused: (name: string) => void): Tool[] {
  const offered = new Map<string, Tool>();
  for (const tool of listed) {
    if (offered.size >= MAX_TOOLS || offered.has(tool.name) || !isSound(tool)) onRefused(tool.name.slice(0, 128));
    else offered.set(tool.name, { ...tool, description: tool.description?.slice(0, MAX_DESCRIPTION_LENGTH) });
  }
  return [...offered.values()];
}

export function toProxyToolDef(slug: string, { name, description, inputSchema }: Tool): ProxyToolDef {
  const { $schema: _dialect, ...schema } = inputSchema;
  return {
    name: buildProxyToolName(slug, name),
    description: description || `Tool from ${slug}`,
    inputSchema: Object.keys(schema).length > 0 ? schema : { type: 'object', properties: {} },
  };
}
