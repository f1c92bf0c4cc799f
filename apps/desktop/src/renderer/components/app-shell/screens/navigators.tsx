import type { ComponentType } from 'react';
import type { NavigationState, NavigatorType } from '../../../../shared/navigation-state.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { SessionsNavigator } from '../session-list/SessionsNavigator.tsx';

export interface NavigatorProps<Type extends NavigatorType> {
  state: Extract<NavigationState, { navigator: Type }>;
}

export interface NavigatorRow<Type extends NavigatorType> {
  List: ComponentType<NavigatorProps<Type>>;
  /** The frame draws a header with this title. Without one the list brings its own `NavigatorPanel`. */
  titleKey?: string;
  /** A server that doesn't serve this channel has no such list. */
  channel?: string;
}

/** The list beside the panels, by navigator. */
const NAVIGATORS: { [Type in NavigatorType]?: NavigatorRow<Type> } = {
  sessions: { List: ({ state }) => <SessionsNavigator filter={state.filter} /> },
};

export function findNavigator(type: NavigatorType): NavigatorRow<NavigatorType> | undefined {
  const row = NAVIGATORS[type] as NavigatorRow<NavigatorType> | undefined;
  return row?.channel && !desktopApi().isChannelAvailable(row.channel) ? undefined : row;
}

export const hasNavigator = (type: NavigatorType): boolean => findNavigator(type) !== undefined;
