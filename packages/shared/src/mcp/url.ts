/**
 * Strips every slash at the end: `/mcp//` becomes `/mcp`.
 */
export const normalizeMcpUrl = (url: string): string => url.replace(/\/+$/, '');
