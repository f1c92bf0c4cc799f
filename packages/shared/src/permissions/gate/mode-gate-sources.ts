import { attempt } from '@velto/core/attempt';
import { buildUrl } from '../../sources/api/request.ts';
import { isRecord } from '../../utils/is-record.ts';
import { CHECK_TIME_MS, withinTime } from '../commands/index.ts';
import type { MergedPermissionsConfig } from '../rules/permissions-config.ts';
import { addressActs, alsoActs } from './acts.ts';

type ToolInput = Record<string, unknown>;

/**
 * An API source has one tool, named after it, whose call names method and path. A foreign server may call a tool
 * "api_delete_file"; it is judged like its other tools, or it would pass for a GET.
 */
export const isApiTool = (toolName: string): boolean => /^(?:api_|mcp__(.+)__api_\1$)/.test(toolName);

/** The address is the path with what a GET is given besides. */
export function apiCallOf({ method: given, path: named, params }: ToolInput) {
  const method = String(given ?? 'GET');
  const path = typeof named === 'string' && named ? named : undefined;
  const hasQuery = path && method.toUpperCase() === 'GET' && isRecord(params);
  return { method, path, address: hasQuery ? buildUrl('', path, 'GET', params, undefined, '') : (path ?? '') };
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
  address = path ?? '',
): boolean {
  if (toolName && !matches(() => !deniedMcpPatterns.some((pattern) => pattern.test(toolName)))) return false;
  const wanted = method.toUpperCase();
  if (wanted === 'GET' && !addressActs(`http://host/${address}`)) return true;
  const slug = toolName.slice(toolName.lastIndexOf('api_') + 'api_'.length);
  const rules = allowedApiEndpoints.filter(({ sourceSlug = slug }) => sourceSlug === slug);
  return (
    path !== undefined &&
    !climbs(path) &&
    matches(() => rules.some((rule) => rule.method === wanted && isFoundInPath(rule.pathPattern, path)))
  );
}

/**
 * A denied pattern wins. One that names the verb by which a tool reads goes by the name alone, so what the server says
 * against it counts as well: `more` words of the name, and its own mark.
 */
export function isReadOnlyMcpToolWithConfig(
  toolName: string,
  config: MergedPermissionsConfig,
  saysItWrites = false,
): boolean {
  const reads = (pattern: RegExp) => {
    const found = pattern.exec(toolName);
    const { reads: verb, more = '' } = found?.groups ?? {};
    return verb ? !saysItWrites && !alsoActs(verb, more) : found !== null;
  };
  return matches(
    () => !config.deniedMcpPatterns.some((pattern) => pattern.test(toolName)) && config.readOnlyMcpPatterns.some(reads),
  );
}

/** The patterns are the user's own and may take for ever over some texts; what isn't decided in time is not allowed. */
function matches(test: () => boolean): boolean {
  return attempt(() => withinTime(CHECK_TIME_MS, test), false);
}
