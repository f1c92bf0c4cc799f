import type { DeepLinkNavigation } from '@velto/shared/protocol/host';
import { COMPOUND_ROUTE_PREFIXES } from '@velto/shared/protocol/view-routes';

type InternalDeepLink =
  /** The link asks for a window of its own, which only the desktop can open. */
  { requiresExternalOpen: true } | { handledNoop: true } | { workspaceId?: string; navigation: DeepLinkNavigation };

const RESERVED_KEYS: ReadonlySet<string> = new Set(['window', 'sidebar']);
const isView = (name: string | undefined) =>
  (COMPOUND_ROUTE_PREFIXES as readonly (string | undefined)[]).includes(name);

/** Case and spelling of the host matter: `URL` gives both back as they were written, for this scheme. */
export function parseInternalDeepLink(url: URL): InternalDeepLink | undefined {
  if (url.protocol !== 'velto:') return undefined;
  if (['focused', 'full'].includes(url.searchParams.get('window') ?? '')) return { requiresExternalOpen: true };
  if (url.hostname === 'auth-callback') return { handledNoop: true };
  const pieces = url.pathname.split('/').filter(Boolean);
  if (url.hostname !== 'workspace') return withNavigation(parseRoute([url.hostname, ...pieces], url));
  const [workspaceId, ...route] = pieces;
  return withNavigation(parseRoute(route, url), workspaceId);
}

function withNavigation(navigation: DeepLinkNavigation | undefined, workspaceId?: string) {
  return navigation && { ...(workspaceId && { workspaceId }), navigation };
}

function parseRoute(route: string[], url: URL): DeepLinkNavigation | undefined {
  const [type, action, id] = route;
  if (isView(type)) return { view: route.join('/') };
  if (type !== 'action' || !action) return undefined;
  return { action, actionParams: collectDeepLinkParams(url, id) };
}

/** An id in the query counts for more than the one in the path. */
export function collectDeepLinkParams(url: URL, id?: string): Record<string, string> {
  const query = [...url.searchParams].filter(([key]) => !RESERVED_KEYS.has(key));
  return { ...(id && { id }), ...Object.fromEntries(query) };
}
