import { compact } from '@velto/shared/utils/compact';
import { WORKSPACE_SCOPE } from '../../shared/routes.ts';
import { mainLog } from '../logger/index.ts';

export interface DeepLinkTarget {
  /** Absent: the focused or last active window's. */
  workspaceId?: string;
  view?: string;
  action?: string;
  actionParams?: Record<string, string>;
  /** Opens the link in a new window of that mode. */
  windowMode?: 'focused' | 'full';
  rightSidebar?: string;
}

/** What a window is told; its navigation decides what it means. */
export type DeepLinkNavigation = Pick<DeepLinkTarget, 'view' | 'action' | 'actionParams'>;

const VIEW_PREFIXES = new Set(['allSessions', 'flagged', 'state', 'sources', 'settings', 'skills']);
const RESERVED_KEYS = new Set(['window', 'sidebar']);

export function parseDeepLink(url: string): DeepLinkTarget | null {
  let link: URL;
  try {
    link = new URL(url);
  } catch (error) {
    mainLog.warn('[DeepLink] Failed to parse URL:', url, error);
    return null;
  }
  if (link.protocol !== 'velto:') return null;
  const common: DeepLinkTarget = compact({
    windowMode: parseWindowMode(link),
    rightSidebar: parseRightSidebar(link),
  });
  const segments = link.pathname.split('/').filter(Boolean);
  if (link.hostname === 'workspace') {
    const [workspaceId, ...rest] = segments;
    return workspaceId ? { workspaceId, ...common, ...parseRoute(rest, link) } : null;
  }
  const route = parseRoute([link.hostname, ...segments], link);
  return route && { ...common, ...route };
}

export function parseWindowMode(link: URL): DeepLinkTarget['windowMode'] {
  const mode = link.searchParams.get('window');
  return mode === 'focused' || mode === 'full' ? mode : undefined;
}

export function parseRightSidebar(link: URL): string | undefined {
  return link.searchParams.get('sidebar') || undefined;
}

/** The link as a new window gets it, which must not open yet another one. */
export function buildDeepLinkWithoutWindowParam(url: string): string {
  const link = new URL(url);
  link.searchParams.delete('window');
  return link.href;
}

function parseRoute(route: string[], link: URL): DeepLinkNavigation | null {
  const [type = '', name, id] = route;
  if (VIEW_PREFIXES.has(type)) {
    const view = route.join('/');
    return { view: link.searchParams.get('scope') === 'workspace' ? `${view}?${WORKSPACE_SCOPE}` : view };
  }
  if (type !== 'action') return null;
  const query = [...link.searchParams].filter(([key]) => !RESERVED_KEYS.has(key));
  const actionParams = { ...(id === undefined ? {} : { id }), ...Object.fromEntries(query) };
  return { ...(name === undefined ? {} : { action: name }), actionParams };
}
