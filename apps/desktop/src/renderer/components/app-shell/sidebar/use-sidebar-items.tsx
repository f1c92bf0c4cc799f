/*
 * Builds the list of sidebar items from a fixed table of sections. Each place that the window has
 * a screen for becomes a link with its icon, menu, sub-entries and active mark; the canvas is
 * added to one section, and the list is then passed through sidebarAtLevel. Places and their
 * sub-entries navigate through one shared function, which clears the scoped project, changes the
 * route and then tells the caller. The canvas bypasses it, as it has no route.
 */
import { useAtomValue, useSetAtom, useStore } from 'jotai';
import { Waypoints } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { NavigationState } from '../../../../shared/navigation-state.ts';
import { routes, type Route } from '../../../../shared/routes.ts';
import { resolveSettingsScope, type SettingsScope } from '../../../../shared/settings-pages.ts';
import { airOpenAtom } from '../../../atoms/air.ts';
import { kanbanEditorTargetAtom } from '../../../atoms/board.ts';
import { NEW_FLOW, unseenFlowRunsAtom } from '../../../atoms/entities/flows.ts';
import { projectNamingAtom, scopedProjectIdAtom, settingsScopeAtom } from '../../../atoms/shell.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useNavigation } from '../../../context/NavigationContext.tsx';
import { hasCanvas } from '../../../lib/air/air-focus.ts';
import { isBoardState } from '../../../lib/navigation/page-id.ts';
import { sidebarAtLevel, type ExperienceLevel } from '../../../lib/sidebar/experience-levels.ts';
import {
  SIDEBAR_SECTIONS,
  type LinkItem,
  type SidebarItem,
  type SidebarPlace,
} from '../../../lib/sidebar/sidebar-items.ts';
import { hasNavigator } from '../screens/navigators.tsx';
import { hasPage } from '../screens/pages.tsx';
import { PLACE_ICONS } from './place-icons.ts';
import { AddItem, AllChatsMenu } from './SidebarMenu.tsx';
import { useChatEntries } from './use-chat-entries.tsx';
import { useAutomationEntries, useSourceEntries } from './use-type-entries.tsx';

/**
 * The board is looked up among the pages, any other need among the navigators.
 */
export const isThere = ({ needs }: SidebarPlace): boolean => (needs === 'board' ? hasPage(needs) : hasNavigator(needs));

/** Undefined where an entry below one of them is the current one. */
function getCurrentPlaceId(state: NavigationState, scope: SettingsScope): string | undefined {
  // Tested first, so a state that shows the board belongs to the tasks, whatever its navigator is.
  if (isBoardState(state)) return 'nav:tasks';
  // Only the unfiltered list belongs to the chats entry. A filter by status or label, for example,
  // is marked on its own entry below.
  if (state.navigator === 'sessions') return state.filter.kind === 'allSessions' ? 'nav:chats' : undefined;
  if (state.navigator === 'settings') {
    // A subpage is traced to the scope whose entry should light up, with "app" standing in where
    // none is open. What's new has an entry of its own, so it is taken out before that.
    return state.subpage === 'whatsNew'
      ? 'nav:whats-new'
      : `nav:settings:${resolveSettingsScope(state.subpage ?? 'app', scope)}`;
  }
  // For the remaining navigators the id of the place is built from the navigator's name, so the
  // two have to match.
  return `nav:${state.navigator}`;
}

/**
 * Keyed by the id of the place. A place that isn't listed gets no menu, and its row is then drawn
 * without a context menu.
 */
function usePlaceMenus(go: (route: Route) => void): Partial<Record<string, ReactNode>> {
  const { openAddSource, openAddSkill, openAddAutomation } = useAppShellContext();
  const askForName = useSetAtom(projectNamingAtom);
  const addProject = () => {
    go(routes.view.projects());
    askForName({});
  };
  return {
    'nav:projects': <AddItem labelKey="sidebarMenu.addProject" onAdd={addProject} />,
    'nav:chats': <AllChatsMenu />,
    'nav:sources': <AddItem labelKey="sidebarMenu.addSource" onAdd={openAddSource} />,
    'nav:skills': <AddItem labelKey="sidebarMenu.addSkill" onAdd={openAddSkill} />,
    'nav:flows': <AddItem labelKey="flows.new" onAdd={() => go(routes.view.flowEdit(NEW_FLOW))} />,
    'nav:automations': <AddItem labelKey="sidebarMenu.addAutomation" onAdd={openAddAutomation} />,
  };
}

/** The canvas is a mode of the window, so its entry has no route and is never the current one. */
function useCanvasEntries(onNavigate?: () => void): LinkItem[] {
  const { t } = useTranslation();
  const setOpen = useSetAtom(airOpenAtom);
  // This doesn't pass through the shared go function, so it has to call onNavigate itself.
  const onClick = () => {
    setOpen(true);
    onNavigate?.();
  };
  // The hooks above have to run on every render, so this return can't come before them.
  if (!hasCanvas()) return [];
  return [{ type: 'link', id: 'nav:air', title: t('air.canvas'), icon: <Waypoints />, isActive: false, onClick }];
}

/** All that the sidebar shows at a level, of the screens that this window has. */
export function useSidebarItems(level: ExperienceLevel, onNavigate?: () => void): SidebarItem[] {
  const { t } = useTranslation();
  const store = useStore();
  const { navigate, navigationState } = useNavigation();
  const currentId = getCurrentPlaceId(navigationState, useAtomValue(settingsScopeAtom));
  // The project scope is cleared before the route changes, so an entry chosen here doesn't open
  // still limited to one project. onNavigate comes last, when the navigation has been asked for.
  const go = (route: Route) => {
    store.set(scopedProjectIdAtom, null);
    navigate(route);
    onNavigate?.();
  };
  const unseenRuns = Object.keys(useAtomValue(unseenFlowRunsAtom)).length;
  const menus = usePlaceMenus(go);
  const canvasEntries = useCanvasEntries(onNavigate);
  // These are hooks, called in the order written here. They can't be moved into toLink or behind a
  // condition, since the number of places may differ between renders.
  const entriesBelow: Partial<Record<string, LinkItem[]>> = {
    'nav:chats': useChatEntries(go),
    'nav:sources': useSourceEntries(go),
    'nav:automations': useAutomationEntries(go),
  };

  // A place gives up its active mark to an entry directly below it. With the automations filtered
  // by event, currentId is still "nav:automations", but if the entry for events is listed, that
  // one alone is marked. If it isn't listed, the place keeps the mark.
  const toLink = ({ id, titleKey, route, settingsScope }: SidebarPlace): LinkItem => {
    const Icon = PLACE_ICONS[id];
    return {
      type: 'link',
      id,
      title: t(titleKey),
      icon: Icon && <Icon />,
      isActive: id === currentId && !entriesBelow[id]?.some(({ isActive }) => isActive),
      menu: menus[id],
      items: entriesBelow[id],
      count: id === 'nav:flows' ? unseenRuns : undefined,
      onClick: () => {
        // Stored before navigating, because the settings route alone doesn't tell
        // getCurrentPlaceId which scope was chosen.
        if (settingsScope) store.set(settingsScopeAtom, settingsScope);
        // The board's editor has no address of its own. What was typed there is kept until it opens again.
        if (id === 'nav:tasks' && id === currentId) store.set(kanbanEditorTargetAtom, null);
        go(route);
      },
    };
  };
  // Each section puts its heading before its places, in the order of the table. The canvas entries
  // go at the end of "organize", and are an empty list where the window has no canvas.
  const items = SIDEBAR_SECTIONS.flatMap(({ name, titleKey, places }): SidebarItem[] => [
    { type: 'section', id: `section:${name}`, title: t(titleKey) },
    ...places.filter(isThere).map(toLink),
    ...(name === 'organize' ? canvasEntries : []),
  ]);
  return sidebarAtLevel(items, level);
}
