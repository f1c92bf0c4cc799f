import { buildRightSidebarParam, parseRightSidebarParam } from '../../../shared/route-navigation.ts';
import type { SettingsScope } from '../../../shared/settings-pages.ts';
import type { PanelTarget } from '../../atoms/panel-stack.ts';

interface WindowAddress {
  workspaceId?: string;
  workspaceSlug?: string;
  panels: readonly PanelTarget[];
  focusedIndex: number;
  settingsScope?: SettingsScope;
}

const START_PAGE = 'start';
const VIEW_PARAMETERS = new Set(['ws', 'route', 'panels', 'fi', 'sidebar', 'scope']);

/** Writes what the window shows into its query text; parameters of others stay where they are. */
export function writeAddress(search: string, address: WindowAddress): string {
  const { workspaceId, workspaceSlug, panels, focusedIndex, settingsScope } = address;
  const params = new URLSearchParams(search);
  params.delete(START_PAGE);
  if (workspaceId) params.set('workspaceId', workspaceId);
  if (workspaceSlug) params.set('ws', workspaceSlug);
  const focused = panels[focusedIndex] ?? panels[0];
  if (focused) params.set('route', focused.route);
  else params.delete('route');
  if (panels.length > 1) {
    params.set('panels', panels.map(({ route, proportion }) => `${route}:${proportion.toFixed(4)}`).join(','));
    params.set('fi', String(focusedIndex));
  } else {
    params.delete('panels');
    params.delete('fi');
  }
  if (settingsScope === 'workspace') params.set('scope', settingsScope);
  else params.delete('scope');
  const sidebar = buildRightSidebarParam(parseRightSidebarParam(params.get('sidebar')));
  if (sidebar) params.set('sidebar', sidebar);
  else params.delete('sidebar');
  return `?${params}`;
}

export const addressedWorkspaceId = (search: string): string | null => new URLSearchParams(search).get('workspaceId');
/** For what is stored by workspace. */
export const ownWorkspaceId = (): string | undefined => addressedWorkspaceId(location.search) ?? undefined;

/**
 * What a workspace showed last. The rest of its saved address, such as `focused`, belongs to the window that saved it.
 */
export function workspaceAddress(workspaceId: string, savedSearch: string): string {
  const saved = new URLSearchParams(savedSearch);
  // The view is kept by the name of the workspace's folder, which one in another place may share.
  const isOthers = (saved.get('workspaceId') ?? workspaceId) !== workspaceId;
  const shown = isOthers ? [] : [...saved].filter(([name]) => VIEW_PARAMETERS.has(name));
  return `?${new URLSearchParams([['workspaceId', workspaceId], ...shown])}`;
}

/** Shows no chat, not even the last one, which may be what the window failed on. */
export function startPageAddress(search: string): string {
  const params = new URLSearchParams(writeAddress(search, { panels: [], focusedIndex: 0 }));
  params.set(START_PAGE, 'true');
  return `?${params}`;
}

/** What the page was opened for. An address that a window has written itself names the workspace's slug, too. */
export function wantedRoute(search: string): string | undefined {
  const params = new URLSearchParams(search);
  return (!params.has('ws') && params.get('route')) || undefined;
}

export const asksForStartPage = (search: string): boolean => new URLSearchParams(search).has(START_PAGE);

function parsePanel(piece: string): PanelTarget {
  const colon = piece.lastIndexOf(':');
  const share = Number(piece.slice(colon + 1));
  if (colon <= 0 || piece.slice(colon + 1) === '' || Number.isNaN(share)) return { route: piece, proportion: 0 };
  return { route: piece.slice(0, colon), proportion: share > 0 && share < 1 ? share : 0 };
}

export const readSettingsScope = (search: string): SettingsScope =>
  new URLSearchParams(search).get('scope') === 'workspace' ? 'workspace' : 'app';

export function readAddress(search: string): Pick<WindowAddress, 'panels' | 'focusedIndex'> {
  const params = new URLSearchParams(search);
  const panels = (params.get('panels') ?? '').split(',').filter(Boolean).map(parsePanel);
  if (panels.length > 0) return { panels, focusedIndex: Number.parseInt(params.get('fi') ?? '', 10) || 0 };
  const route = params.get('route');
  return { panels: route ? [{ route, proportion: 1 }] : [], focusedIndex: 0 };
}
