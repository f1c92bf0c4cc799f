/*
 * Turns the text of a permissions file into lists of which none is missing, so that the merge can
 * join them without checks. The text passes the JSON parser and then the schema; a failure in
 * either is logged and ends in empty lists. Entries written as text or as an object are brought to
 * one form: bash patterns keep their comment, the others only their text.
 */
import { debug } from '../../utils/debug.ts';
import { safeJsonParse } from '../../utils/disk/files.ts';
import { patternText } from './permissions-patterns.ts';
import {
  type ApiEndpointRule,
  type BlockedCommandHint,
  type PermissionPattern,
  PermissionsConfigSchema,
} from './permissions-schema.ts';

interface BashPattern {
  /**
   * Still the text of a regular expression; one that does not compile is skipped when the layers
   * are merged.
   */
  pattern: string;
  comment?: string;
}

/** One permissions file with all its lists; a file that can't be used has them empty. */
export interface ParsedPermissionsConfig {
  allowedBashPatterns: BashPattern[];
  allowedMcpPatterns: string[];
  deniedBashPatterns: BashPattern[];
  deniedMcpPatterns: string[];
  allowedApiEndpoints: ApiEndpointRule[];
  allowedWritePaths: string[];
  blockedTools: string[];
  blockedCommandHints: BlockedCommandHint[];
}

/** Never fails. One bad entry voids the whole file: half of a rule set can allow what the other half denied. */
export function parsePermissionsJson(text: string): ParsedPermissionsConfig {
  // Stays undefined after a JSON error and is then checked as an empty object, that is, as a file
  // without rules.
  let value: unknown;
  try {
    value = safeJsonParse(text);
  } catch (error) {
    debug('[SafeMode] JSON parse error:', error);
  }
  const parsed = PermissionsConfigSchema.safeParse(value ?? {});
  if (!parsed.success) {
    debug('[SafeMode] Validation errors:', parsed.error.issues);
    // The path leads to the entry: a bad third pattern shows as `allowedBashPatterns.2`.
    for (const { path, message } of parsed.error.issues) debug(`[SafeMode]   - ${path.join('.')}: ${message}`);
  }
  const file = parsed.data ?? {};
  return {
    allowedBashPatterns: (file.allowedBashPatterns ?? []).map(toBashPattern),
    allowedMcpPatterns: (file.allowedMcpPatterns ?? []).map(patternText),
    deniedBashPatterns: (file.deniedBashPatterns ?? []).map(toBashPattern),
    deniedMcpPatterns: (file.deniedMcpPatterns ?? []).map(patternText),
    allowedApiEndpoints: file.allowedApiEndpoints ?? [],
    allowedWritePaths: (file.allowedWritePaths ?? []).map(patternText),
    blockedTools: (file.blockedTools ?? []).map(patternText),
    blockedCommandHints: file.blockedCommandHints ?? [],
  };
}

function toBashPattern(entry: PermissionPattern): BashPattern {
  return typeof entry === 'string' ? { pattern: entry } : entry;
}
