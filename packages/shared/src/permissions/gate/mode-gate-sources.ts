import { attempt } from '@velto/core/attempt';
import { CHECK_TIME_MS, withinTime } from '../commands/index.ts';
import type { MergedPermissionsConfig } from '../rules/permissions-config.ts';
import { endsInAct } from './api-acts.ts';

type ToolInput = Record<string, unknown>;

/**
 * An API source has one tool, named after it, whose call names method and path. A foreign server may call a tool
 * "api_delete_file"; it is judged like its other tools, or it would pass for a GET.
 */
export const isApiTool = (toolName: string): boolean => /^(?:api_|mcp__(.+)__api_\1$)/.test(toolName);

export function apiCallOf({ method, path }: ToolInput): { method: string; path: string | undefined } {
  return {
    method: method === undefined || method === null ? 'GET' : String(method),
    path: typeof path === 'string' && path ? path : undefined,
  };
}

/** "/search/../delete" fits a rule for "/search" and is sent as "/delete". Read as an address parser reads it. */
const climbs = (path: string) => /^[^?#]*?(?<![^/\\])(?:\.|%2e){2}(?![^/\\?#])/i.test(path.replace(/[\0- ]/g, ''));

/** "/search" is found in "/delete?next=/search", too, which is sent to "/delete". */
function isFoundInPath(pattern: RegExp, path: string): boolean {
  const start = path.search(pattern);
  return start >= 0 && !/[?#]/.test(path.slice(0, start));
}

export function isApiCallAllowedWithConfig(
  method: string,
  path: string | undefined,
  { allowedApiEndpoints, deniedMcpPatterns }: MergedPermissionsConfig,
  toolName = '',
): boolean {
  if (toolName && !matches(() => !deniedMcpPatterns.some((pattern) => pattern.test(toolName)))) return false;
  const wanted = method.toUpperCase();
  if (wanted === 'GET' && !endsInAct(path ?? '')) return true;
  const slug = toolName.slice(toolName.lastIndexOf('api_') + 'api_'.length);
  const rules = allowedApiEndpoints.filter(({ sourceSlug = slug }) => sourceSlug === slug);
  return (
    path !== undefined &&
    !climbs(path) &&
    matches(() => rules.some((rule) => rule.method === wanted && isFoundInPath(rule.pathPattern, path)))
  );
}

/** A denied pattern wins. */
export function isReadOnlyMcpToolWithConfig(toolName: string, config: MergedPermissionsConfig): boolean {
  const found = (patterns: readonly RegExp[]) => patterns.some((pattern) => pattern.test(toolName));
  return matches(() => !found(config.deniedMcpPatterns) && found(config.readOnlyMcpPatterns));
}

/** The patterns are the user's own and may take for ever over some texts; what isn't decided in time is not allowed. */
function matches(test: () => boolean): boolean {
  return attempt(() => withinTime(CHECK_TIME_MS, test), false);
}
