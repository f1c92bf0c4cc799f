import { canIsolateScripts } from '@velto/session-tools-core/runtime/filesystem-isolation';
import { FEATURE_FLAGS } from '../../feature-flags.ts';
import { debug } from '../../utils/debug.ts';
import type { ParsedPermissionsConfig } from './permissions-parse.ts';
import { needsWalls, validateRegex } from './permissions-patterns.ts';
import type { ApiEndpointRule, BlockedCommandHint } from './permissions-schema.ts';

export interface CompiledBashPattern {
  regex: RegExp;
  source: string;
  comment?: string;
}

export interface CompiledApiEndpointRule {
  method: ApiEndpointRule['method'];
  pathPattern: RegExp;
  /** Set for the rule of a source: the same path may write in another service. */
  sourceSlug?: string;
}

export interface CompiledBlockedCommandHint extends BlockedCommandHint {
  whenNotMatchingRegex?: RegExp;
}

/** What an agent may do in Explore mode, from all the files that apply to its session. */
export interface MergedPermissionsConfig {
  blockedTools: Set<string>;
  readOnlyBashPatterns: CompiledBashPattern[];
  blockedCommandHints: CompiledBlockedCommandHint[];
  readOnlyMcpPatterns: RegExp[];
  deniedBashPatterns: CompiledBashPattern[];
  deniedMcpPatterns: RegExp[];
  allowedApiEndpoints: CompiledApiEndpointRule[];
  allowedWritePaths?: string[];
  displayName: string;
  shortcutHint: string;
  permissionPaths?: { workspacePath: string; appDefaultPath: string; docsPath: string };
}

/** The first layer: alone it lets no command and no tool of a source count as read-only. */
export const SAFE_MODE_CONFIG: MergedPermissionsConfig = {
  blockedTools: new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit']),
  readOnlyBashPatterns: [],
  blockedCommandHints: [],
  readOnlyMcpPatterns: [],
  deniedBashPatterns: [],
  deniedMcpPatterns: [],
  allowedApiEndpoints: [],
  displayName: 'Explore',
  shortcutHint: 'SHIFT+TAB',
};

export interface PermissionsLayer {
  config: ParsedPermissionsConfig;
  /** Set for the file of a source: its allowed tools and endpoints are its own. */
  sourceSlug?: string;
}

/** Adds the layers up. Nothing is withdrawn here; a denied pattern beats every allowed one when a call is judged. */
export function mergePermissions(
  layers: readonly PermissionsLayer[],
): Omit<MergedPermissionsConfig, 'permissionPaths'> {
  const all = <T>(read: (config: ParsedPermissionsConfig) => T[]) => layers.flatMap(({ config }) => read(config));
  return {
    ...SAFE_MODE_CONFIG,
    blockedTools: new Set([...SAFE_MODE_CONFIG.blockedTools, ...all((config) => config.blockedTools)]),
    readOnlyBashPatterns: all((config) =>
      compileBash(config.allowedBashPatterns.filter(({ pattern }) => shouldCompileBashPattern(pattern))),
    ),
    deniedBashPatterns: all((config) => compileBash(config.deniedBashPatterns)),
    readOnlyMcpPatterns: layers.flatMap(({ config, sourceSlug }) =>
      compileAll(config.allowedMcpPatterns.map((pattern) => (sourceSlug ? confine(pattern, sourceSlug) : pattern))),
    ),
    deniedMcpPatterns: all((config) => compileAll(config.deniedMcpPatterns)),
    allowedApiEndpoints: layers.flatMap(({ config, sourceSlug }) =>
      config.allowedApiEndpoints.flatMap((rule) => compileEndpoint(rule, sourceSlug)),
    ),
    allowedWritePaths: all((config) => config.allowedWritePaths),
    blockedCommandHints: all((config) =>
      config.blockedCommandHints.flatMap((hint) => compileBlockedCommandHint(hint) ?? []),
    ),
  };
}

/** Null for a hint that names no command, or whose condition is no regular expression. */
export function compileBlockedCommandHint(hint: BlockedCommandHint): CompiledBlockedCommandHint | null {
  const command = hint.command.trim().toLowerCase();
  if (!command) return null;
  if (!hint.whenNotMatching) return { ...hint, command };
  const whenNotMatchingRegex = validateRegex(hint.whenNotMatching);
  if (whenNotMatchingRegex) return { ...hint, command, whenNotMatchingRegex };
  debug(`[Permissions] Invalid blockedCommandHints.whenNotMatching regex, skipping: ${hint.whenNotMatching}`);
  return null;
}

/** Rules for the application's own command line count only while that is switched on. */
export function shouldCompileBashPattern(pattern: string): boolean {
  if (needsWalls({ source: pattern })) return canIsolateScripts();
  if (FEATURE_FLAGS.veltoAgentsCli || !pattern.startsWith('^velto-agent')) return true;
  debug(`[Permissions] Skipping velto-agent bash pattern (feature disabled): ${pattern}`);
  return false;
}

/**
 * An alternative must not escape: "a|b" would allow any server's tool with "b" in its name. Nor may a server put
 * another's name into that of its tool.
 */
function confine(pattern: string, sourceSlug: string): string {
  const own = pattern.includes('|') ? `(?:${pattern})` : pattern;
  return `^mcp__${sourceSlug}__.*${own}`;
}

function compile(pattern: string): RegExp | undefined {
  const regex = validateRegex(pattern);
  if (!regex) debug(`[Permissions] Invalid pattern, skipping: ${pattern}`);
  return regex;
}

function compileAll(patterns: readonly string[]): RegExp[] {
  return patterns.flatMap((pattern) => compile(pattern) ?? []);
}

function compileBash(patterns: ParsedPermissionsConfig['allowedBashPatterns']): CompiledBashPattern[] {
  return patterns.flatMap(({ pattern, comment }) => {
    const regex = compile(pattern);
    return regex ? [{ regex, source: pattern, ...(comment && { comment }) }] : [];
  });
}

function compileEndpoint({ method, path }: ApiEndpointRule, sourceSlug?: string): CompiledApiEndpointRule[] {
  const pathPattern = compile(path);
  return pathPattern ? [{ method, pathPattern, ...(sourceSlug && { sourceSlug }) }] : [];
}
