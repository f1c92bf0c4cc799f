/** Tool servers that every session has; they are no sources of the workspace. */
export const BUILT_IN_MCP_SERVERS: ReadonlySet<string> = new Set(['session', 'velto-agents-docs']);
