import type { NavigationState, NavigatorType } from '../../../shared/navigation-state.ts';
import type { SettingsSubpage } from '../../../shared/settings-pages.ts';

type Details = NonNullable<Extract<NavigationState, { details: unknown }>['details']>;

/** The kind of the open item, or a page that stands without one. */
export type PageId = Details['type'] | 'start' | 'board' | 'settings' | 'file';

/** A page is given the details of its route, such as `sessionId` or `sourceSlug`. */
export type PageProps<Id extends PageId> = { navigator: NavigatorType } & (Id extends Details['type']
  ? Details & { type: Id }
  : Id extends 'settings'
    ? { subpage: SettingsSubpage }
    : unknown);

/** The list beside the panels is given the route's part of its navigator. */
export interface NavigatorProps<Type extends NavigatorType> {
  state: Extract<NavigationState, { navigator: Type }>;
}

export const isBoardState = (state: NavigationState): boolean =>
  state.navigator === 'sessions' && state.viewMode === 'board';

/** Undefined for a list with nothing open. */
export function describePage(state: NavigationState): { id: PageId; props: PageProps<PageId> } | undefined {
  const { navigator } = state;
  const page = (id: PageId, props?: object) => ({ id, props: { navigator, ...props } });
  if (navigator === 'settings') return page('settings', { subpage: state.subpage ?? 'app' });
  if (navigator === 'files' || navigator === 'media') return page('file');
  if (isBoardState(state)) return page('board');
  if (state.details) return page(state.details.type, state.details);
  return navigator === 'sessions' ? page('start') : undefined;
}
