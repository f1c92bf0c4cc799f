import type { ReactNode } from 'react';
import type { NavigatorType } from '../../../shared/navigation-state.ts';
import { routes, type Route } from '../../../shared/routes.ts';
import type { SettingsScope } from '../../../shared/settings-pages.ts';

export interface SidebarPlace {
  id: string;
  titleKey: string;
  route: Route;
  /** The screen without which the entry is left out. */
  needs: NavigatorType | 'board';
  settingsScope?: SettingsScope;
}

const { view } = routes;

const place = (name: string, titleKey: string, route: Route, needs: SidebarPlace['needs']): SidebarPlace => ({
  id: `nav:${name}`,
  titleKey,
  route,
  needs,
});

/** The places of a window, in the order in which the sidebar draws them and the keyboard walks them. */
export const SIDEBAR_SECTIONS: ReadonlyArray<{ name: string; titleKey: string; places: SidebarPlace[] }> = [
  {
    name: 'organize',
    titleKey: 'sidebar.section.organize',
    places: [place('projects', 'sidebar.projects', view.projects(), 'projects')],
  },
  {
    name: 'extend',
    titleKey: 'sidebar.section.extend',
    places: [
      place('sources', 'sidebar.sources', view.sources(), 'sources'),
      place('skills', 'sidebar.skills', view.skills(), 'skills'),
      place('colleagues', 'sidebar.colleagues', view.colleagues(), 'colleagues'),
      place('flows', 'sidebar.flows', view.flows(), 'flows'),
      place('tasks', 'sidebar.tasks', view.board(), 'board'),
      place('automations', 'sidebar.automations', view.automations(), 'automations'),
    ],
  },
  {
    name: 'storage',
    titleKey: 'sidebar.section.storage',
    places: [
      place('chats', 'sidebar.allSessions', view.allSessions(), 'sessions'),
      place('files', 'sidebar.files', view.files(), 'files'),
      place('media', 'sidebar.media', view.media(), 'media'),
      place('terminals', 'sidebar.terminals', view.terminals(), 'terminals'),
    ],
  },
  {
    name: 'settings',
    titleKey: 'sidebar.settings',
    places: [
      {
        ...place('settings:workspace', 'sidebar.workspaceSettings', view.settings('workspace'), 'settings'),
        settingsScope: 'workspace',
      },
      { ...place('settings:app', 'sidebar.appSettings', view.settings(), 'settings'), settingsScope: 'app' },
      place('whats-new', 'sidebar.whatsNew', view.settings('whatsNew'), 'settings'),
    ],
  },
];

export interface LinkItem {
  type: 'link';
  id: string;
  title: string;
  icon: ReactNode;
  isActive: boolean;
  onClick: () => void;
  count?: number;
  /** A mark before the count, seen on hover. */
  afterTitle?: ReactNode;
  /** The body of its right-click menu. */
  menu?: ReactNode;
  items?: LinkItem[];
  /** Neighbours that have it are put in order by dragging; it is what the new order calls this one. */
  sortId?: string;
}

export type SidebarItem = LinkItem | { type: 'section'; id: string; title: string };

/** The entries that are drawn, from the top down: the keyboard never walks one that can't be seen. */
export function getWalkOrder(items: readonly SidebarItem[], isExpanded: (id: string) => boolean): string[] {
  return items.flatMap((item) => {
    if (item.type !== 'link') return [];
    return [item.id, ...(isExpanded(item.id) ? getWalkOrder(item.items ?? [], isExpanded) : [])];
  });
}

/** Where a key leads, around both ends. Undefined for a key that doesn't move. */
export function stepThrough(order: readonly string[], currentId: string | undefined, key: string): string | undefined {
  const index = currentId === undefined ? -1 : order.indexOf(currentId);
  switch (key) {
    case 'ArrowDown':
      return order[(index + 1) % order.length];
    case 'ArrowUp':
      return order.at(Math.max(index, 0) - 1);
    case 'Home':
      return order[0];
    case 'End':
      return order.at(-1);
    default:
      return undefined;
  }
}
