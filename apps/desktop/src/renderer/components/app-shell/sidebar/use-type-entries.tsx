/*
 * Builds the sidebar's links for the types of automations and of sources, with a count, an active
 * state and a click that hands a filtered route to the caller's go. Both hooks map a fixed list of
 * types to links and pass them through the same filter, so empty types vanish and a place with a
 * single type gets no links at all. The automations come through a derived atom that looks at the
 * experience level before it touches the list.
 */
import { atom, useAtomValue } from 'jotai';
import { Bot, Clock, Radio } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { SOURCE_TYPES } from '../../../../shared/navigation-state.ts';
import { routes, type Route } from '../../../../shared/routes.ts';
import { experienceLevelAtom } from '../../../atoms/appearance.ts';
import { automationsAtom } from '../../../atoms/entities/automations.ts';
import { sourcesAtom } from '../../../atoms/entities/workspace-entities.ts';
import { useNavigationState } from '../../../context/NavigationContext.tsx';
import { getAutomationType } from '../../../lib/automations/automation-type.ts';
import { isNavVisibleAt } from '../../../lib/sidebar/experience-levels.ts';
import type { LinkItem } from '../../../lib/sidebar/sidebar-items.ts';
import { getSourceFallbackIcon } from '../../entities/avatars/SourceAvatar.tsx';

/**
 * The order here is that of the entries. A type has to equal what getAutomationType returns, or
 * its count stays zero and its entry never shows.
 */
const AUTOMATIONS = [
  { type: 'scheduled', titleKey: 'sidebar.scheduled', Icon: Clock },
  { type: 'event', titleKey: 'sidebar.eventBased', Icon: Radio },
  { type: 'agentic', titleKey: 'sidebar.agentEvents', Icon: Bot },
] as const;

/** Reading the list loads it, which a sidebar without automations doesn't need. */
const listedAtom = atom((get) =>
  isNavVisibleAt(get(experienceLevelAtom), 'nav:automations') ? get(automationsAtom) : [],
);

/** What one place holds by its types, once there is more than one of them to tell apart. */
const worthShowing = (entries: LinkItem[]): LinkItem[] => {
  // A count of zero or undefined is dropped. Counts of 4, 0 and 1 leave two links, which are
  // shown; 4, 0 and 0 leave one, and the result is an empty list.
  const filled = entries.filter(({ count }) => count);
  return filled.length > 1 ? filled : [];
};

export function useAutomationEntries(go: (route: Route) => void): LinkItem[] {
  const { t } = useTranslation();
  // Empty while the level hides automations; all counts are then zero and the hook returns no
  // entries.
  const automations = useAtomValue(listedAtom);
  const state = useNavigationState();
  return worthShowing(
    AUTOMATIONS.map(({ type, titleKey, Icon }) => ({
      type: 'link',
      id: `nav:automations:${type}`,
      title: t(titleKey),
      icon: <Icon className="size-3.5" />,
      count: automations.filter(({ event }) => getAutomationType(event) === type).length,
      isActive: state.navigator === 'automations' && state.filter?.automationType === type,
      onClick: () => go(routes.view.automations({ type })),
    })),
  );
}

export function useSourceEntries(go: (route: Route) => void): LinkItem[] {
  const { t } = useTranslation();
  const sources = useAtomValue(sourcesAtom);
  const state = useNavigationState();
  return worthShowing(
    SOURCE_TYPES.map((type) => {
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
    }),
  );
}
