/*
 * Reports that no source is built in, whatever the workspace or slug, and separately builds a
 * documentation source as a record in memory.
 */
import type { LoadedSource } from './types.ts';

/** No source is built in. */
export function getBuiltinSources(_workspaceId: string, _root: string): LoadedSource[] {
  return [];
}

export function isBuiltinSource(_slug: string): boolean {
  return false;
}

/** The product's documentation as a source; its address is a setting. */
export function getDocsSource(workspaceId: string, workspaceRootPath: string): LoadedSource {
  // The record sets `isBuiltin` itself; `isBuiltinSource` still gives false for its slug. Without
  // the environment variable, `url` is undefined.
  return {
    config: {
      id: 'builtin-velto-agents-docs',
      name: 'Velto Docs',
      slug: 'velto-agents-docs',
      enabled: false,
      provider: 'mintlify',
      type: 'mcp',
      mcp: { transport: 'http', authType: 'none', url: process.env.VELTO_DOCS_MCP_URL },
      tagline: 'Search Velto documentation and source setup guides',
      icon: '📚',
      isAuthenticated: true,
      connectionStatus: 'connected',
    },
    guide: { raw: '' },
    folderPath: '',
    workspaceRootPath,
    workspaceId,
    isBuiltin: true,
  };
}
