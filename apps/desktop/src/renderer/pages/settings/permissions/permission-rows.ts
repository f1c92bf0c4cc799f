/*
 * Flattens a permissions file into the rows of the table. Each list of rules is first brought to
 * one shape, then turned into rows with its type, its access and a comment. Denials are kept in
 * separate lists in the file, so they are matched to the allowances by pattern, and those left
 * without a match are appended at the end.
 */
import type { PermissionsConfigFile } from '@velto/shared/permissions/rules/permissions-schema';
import type { PermissionRow, PermissionType } from '../../../components/info/index.ts';

type Entry = string | { pattern: string; comment?: string };

export interface RowTexts {
  writeTo: (path: string) => string;
  /** For a workspace's own rules: only there can tools be blocked, and a rule without a comment is told by its kind. */
  fallbacks?: Record<'blockedTool' | 'bashPattern' | 'mcpPattern' | 'apiEndpoint' | 'writePath', string>;
}

/**
 * A rule may be a bare string or an object, and a list may be absent, which counts as empty.
 */
const rulesOf = (list: readonly Entry[] = []) =>
  list.map((entry) => (typeof entry === 'string' ? { pattern: entry, comment: undefined } : entry));

/** A denial wins over an allowance, and one that no allowance names has a row too, so that it can be lifted. */
export function buildPermissionRows(
  config: PermissionsConfigFile | null,
  { writeTo, fallbacks }: RowTexts,
): PermissionRow[] {
  if (!config) return [];
  const denials = { bash: config.deniedBashPatterns, mcp: config.deniedMcpPatterns };
  const deniedOf = (type: 'bash' | 'mcp') => new Set(rulesOf(denials[type]).map(({ pattern }) => pattern));
  // Without a denied set the rows come out as allowed. An empty comment gives way to the fallback
  // just as a missing one does.
  const rowsOf = (type: PermissionType, list: readonly Entry[] | undefined, fallback?: string, denied?: Set<string>) =>
    rulesOf(list).map(({ pattern, comment }): PermissionRow => ({
      access: denied?.has(pattern) ? 'denied' : 'allowed',
      type,
      pattern,
      comment: comment || fallback,
    }));
  // Method and path are joined to make one pattern, so GET and /items become "GET /items".
  const endpoints = config.allowedApiEndpoints?.map(({ method, path, comment }) => ({
    pattern: `${method} ${path}`,
    comment,
  }));
  const blocked = fallbacks ? rowsOf('tool', config.blockedTools, fallbacks.blockedTool) : [];
  const rows: PermissionRow[] = [
    ...blocked.map((row): PermissionRow => ({ ...row, access: 'blocked' })),
    ...rowsOf('bash', config.allowedBashPatterns, fallbacks?.bashPattern, deniedOf('bash')),
    ...rowsOf('mcp', config.allowedMcpPatterns, fallbacks?.mcpPattern, deniedOf('mcp')),
    ...rowsOf('api', endpoints, fallbacks?.apiEndpoint),
    ...rowsOf('tool', config.allowedWritePaths, fallbacks?.writePath).map((row) => ({
      ...row,
      pattern: writeTo(row.pattern),
    })),
  ];
  // With "^ls" allowed and "^ls" and "^rm" denied, "^ls" already has its row, marked as denied,
  // and "^rm" gets a new one here. The type is compared too, since the same pattern may stand in
  // both the bash and the mcp list.
  for (const type of ['bash', 'mcp'] as const) {
    for (const pattern of deniedOf(type)) {
      if (!rows.some((row) => row.type === type && row.pattern === pattern))
        rows.push({ access: 'denied', type, pattern });
    }
  }
  return rows;
}
