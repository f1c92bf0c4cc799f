/*
 * Maps each navigator to its list and draws the one that the current navigation state asks for. A
 * row may name a server channel, and every lookup goes through a check that this channel is
 * available. If it isn't, the default navigation state takes the place of the wanted one. The
 * chosen list is then put into a boundary for loading and failure, and that into a frame with or
 * without a title.
 */
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { memo, type ComponentType } from 'react';
import { useTranslation } from 'react-i18next';
import { DEFAULT_NAVIGATION_STATE, type NavigatorType } from '../../../../shared/navigation-state.ts';
import { useNavigationState } from '../../../context/NavigationContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { lazyExport } from '../../../lib/loaded-later.ts';
import type { NavigatorProps } from '../../../lib/navigation/page-id.ts';
import { NavigatorPanel, Panel } from '../../panel/Panel.tsx';
import { SessionsNavigator } from '../../session-list/SessionsNavigator.tsx';
import { ScreenBoundary } from './ScreenBoundary.tsx';

/**
 * The type parameter ties a row's list to the state of its own navigator, so a list can't be
 * entered under the wrong key.
 */
interface NavigatorRow<Type extends NavigatorType> {
  List: ComponentType<NavigatorProps<Type>>;
  /** The frame draws a header with this title. Without one the list brings its own `NavigatorPanel`. */
  titleKey?: string;
  /** A server that doesn't serve this channel has no such list. */
  channel?: string;
}

/** The list beside the panels, by navigator. */
const NAVIGATORS: { [Type in NavigatorType]: NavigatorRow<Type> } = {
  sessions: { List: ({ state }) => <SessionsNavigator filter={state.filter} /> },
  settings: {
    List: lazyExport(() => import('../../../pages/settings/SettingsNavigator.tsx'), 'SettingsList'),
    titleKey: 'sidebar.settings',
  },
  sources: {
    List: lazyExport(() => import('../../entity-lists/SourcesListPanel.tsx'), 'SourcesListPanel'),
    titleKey: 'sidebar.sources',
    channel: RPC_CHANNELS.sources.GET,
  },
  skills: {
    List: lazyExport(() => import('../../entity-lists/SkillsListPanel.tsx'), 'SkillsListPanel'),
    titleKey: 'sidebar.skills',
    channel: RPC_CHANNELS.skills.GET,
  },
  colleagues: {
    List: lazyExport(() => import('../../colleagues/ColleaguesListPanel.tsx'), 'ColleaguesListPanel'),
    titleKey: 'sidebar.colleagues',
    channel: RPC_CHANNELS.colleagues.LIST,
  },
  files: {
    List: lazyExport(() => import('../../files/FilesListPanel.tsx'), 'FilesListPanel'),
    titleKey: 'sidebar.files',
  },
  media: {
    List: lazyExport(() => import('../../files/MediaGalleryPanel.tsx'), 'MediaGalleryPanel'),
    titleKey: 'sidebar.media',
  },
  terminals: {
    List: lazyExport(() => import('../../terminal/TerminalsListPanel.tsx'), 'TerminalsListPanel'),
    channel: RPC_CHANNELS.terminal.CREATE,
  },
  flows: {
    List: lazyExport(() => import('../../flows/FlowsListPanel.tsx'), 'FlowsListPanel'),
    titleKey: 'sidebar.flows',
    channel: RPC_CHANNELS.flows.LIST,
  },
  automations: {
    List: lazyExport(() => import('../../automations/AutomationsListPanel.tsx'), 'AutomationsListPanel'),
    titleKey: 'sidebar.automations',
    channel: RPC_CHANNELS.automations.GET,
  },
  projects: {
    List: lazyExport(() => import('../../entity-lists/ProjectsListPanel.tsx'), 'ProjectsListPanel'),
    titleKey: 'sidebar.projects',
    channel: RPC_CHANNELS.projects.GET,
  },
};

/**
 * Rows without a channel, such as files and settings, are found whatever the server offers. The
 * channel is asked for at each call and not once when the table is built.
 */
function findNavigator(type: NavigatorType): NavigatorRow<NavigatorType> | undefined {
  // The cast gives up the tie between a navigator and its state. Callers must therefore hand the
  // list a state of the same navigator that they looked up.
  const row = NAVIGATORS[type] as NavigatorRow<NavigatorType>;
  return row.channel && !desktopApi().isChannelAvailable(row.channel) ? undefined : row;
}

export const hasNavigator = (type: NavigatorType): boolean => findNavigator(type) !== undefined;

/** The list that belongs to the focused panel. A link to one that this window lacks leaves the chats in reach. */
export const NavigatorContent = memo(function NavigatorContent() {
  const { t } = useTranslation();
  const wanted = useNavigationState();
  // The whole state is replaced, not just its navigator, because the list reads its own fields
  // from it, as the sessions list does with the filter.
  const state = hasNavigator(wanted.navigator) ? wanted : DEFAULT_NAVIGATION_STATE;
  // The assertion relies on the default state's navigator having a row without a channel, as
  // sessions has. A channel on that row could leave nothing to fall back on.
  const { List, titleKey } = findNavigator(state.navigator)!;
  // The key gives every navigator a boundary of its own. A boundary that has failed never resets
  // itself, so without the key one broken list would hide the next one too. A new state within the
  // same navigator keeps the list mounted.
  const list = (
    <ScreenBoundary key={state.navigator}>
      <List state={state} />
    </ScreenBoundary>
  );
  // The title stands outside the boundary, and so stays while the list loads or after it has
  // failed.
  return titleKey ? <NavigatorPanel title={t(titleKey)}>{list}</NavigatorPanel> : <Panel>{list}</Panel>;
});
