/*
 * Counts the workspace's sources by type and turns the types that have some into sidebar links. A
 * link is active while the sources view is filtered to its type, and a click hands the route with
 * that filter to the caller's go function.
 */
import { useAtomValue } from 'jotai';
import { useTranslation } from 'react-i18next';
import { routes, type Route } from '../../../../shared/routes.ts';
import { sourcesAtom } from '../../../atoms/entities/workspace-entities.ts';
import { useNavigationState } from '../../../context/NavigationContext.tsx';
import type { LinkItem } from '../../../lib/sidebar/sidebar-items.ts';
import { getSourceFallbackIcon } from '../../entities/avatars/SourceAvatar.tsx';

/**
 * This order is the order of the entries. A source of a type that isn't listed is counted nowhere.
 */
const TYPES = ['api', 'mcp', 'local', 'browser'] as const;

/** The sources by their type, below their entry, once there is more than one type to tell apart. */
export function useSourceEntries(go: (route: Route) => void): LinkItem[] {
  const { t } = useTranslation();
  const sources = useAtomValue(sourcesAtom);
  const state = useNavigationState();
  const entries = TYPES.map((type): LinkItem => {
    const Icon = getSourceFallbackIcon(type);
    return {
      type: 'link',
      id: `nav:sources:${type}`,
      title: t(`sourcesList.type.${type}`),
      icon: <Icon className="size-3.5" />,
      count: sources.filter(({ config }) => config.type === type).length,
      isActive: state.navigator === 'sources' && state.filter?.sourceType === type,
      onClick: () => go(routes.view.sources({ type })),
    };
  }).filter(({ count }) => count);
  // Three api sources and one mcp source give two entries; three api sources alone give none.
  return entries.length > 1 ? entries : [];
}
