/*
 * Turns a source's config, permissions file and tool list into what the source page shows. The
 * functions are pure: descriptions come back as translation keys for the caller to translate, and
 * rules as flat table rows built by `rowsOf`.
 */
import type { PermissionPattern, PermissionsConfigFile } from '@velto/shared/permissions/rules/permissions-schema';
import type { FolderSourceConfig, McpToolWithPermission } from '@velto/shared/sources/types';
import type { PermissionRow, ToolRow } from '../../components/info/index.ts';

export function getSourceUrl({ type, mcp, api, local }: FolderSourceConfig): string | undefined {
  const address = { mcp: mcp?.url, api: api?.baseUrl, local: local?.path, browser: undefined }[type];
  // An endless one, which only a faulty file holds, would stall the window.
  return address?.slice(0, 2000);
}

/**
 * An MCP source with no transport given counts as one with a server URL; only `stdio` means a
 * local command.
 */
export function getConnectionDescription({ type, mcp }: FolderSourceConfig): string {
  if (type === 'mcp') return mcp?.transport === 'stdio' ? 'sourceInfo.localCommand' : 'sourceInfo.serverUrl';
  if (type === 'api') return 'sourceInfo.baseUrl';
  return type === 'local' ? 'sourceInfo.filesystemPath' : 'sourceInfo.connectionDetails';
}

export function getPermissionsDescription({ type }: FolderSourceConfig): string {
  if (type === 'mcp') return 'sourceInfo.toolPatternsAllowed';
  return type === 'api' ? 'sourceInfo.apiEndpointsAllowed' : 'sourceInfo.accessRules';
}

/**
 * A plain string becomes a pattern with a null comment, while an object keeps its own fields. A
 * missing list gives no rows.
 */
function rowsOf(
  access: PermissionRow['access'],
  type: PermissionRow['type'],
  rules: PermissionPattern[] = [],
): PermissionRow[] {
  return rules.map((rule) => ({
    access,
    type,
    ...(typeof rule === 'string' ? { pattern: rule, comment: null } : rule),
  }));
}

/**
 * Method and path join into one pattern, so `GET` and `/users` show as `GET /users`. Blocked rows
 * come first.
 */
export function buildApiPermissionsData(file: PermissionsConfigFile): PermissionRow[] {
  const endpoints = file.allowedApiEndpoints?.map(({ method, path, comment }) => ({
    pattern: `${method} ${path}`,
    comment,
  }));
  return [
    ...rowsOf('blocked', 'tool', file.blockedTools),
    ...rowsOf('allowed', 'bash', file.allowedBashPatterns),
    ...rowsOf('allowed', 'api', endpoints),
  ];
}

export const buildMcpPermissionsData = (file: PermissionsConfigFile): PermissionRow[] => [
  ...rowsOf('blocked', 'mcp', file.blockedTools),
  ...rowsOf('allowed', 'mcp', file.allowedMcpPatterns),
];

/**
 * A tool not marked as allowed is listed as needing permission, not as blocked.
 */
export const buildToolsData = (tools: McpToolWithPermission[]): ToolRow[] =>
  tools.map(({ name, description = '', allowed }) => ({
    name,
    description,
    permission: allowed ? 'allowed' : 'requires-permission',
  }));
