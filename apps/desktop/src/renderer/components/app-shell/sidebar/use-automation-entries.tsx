/*
 * Builds the sub-entries for automations, one for each type that occurs, with its count and a
 * route that filters by it. The list comes through an atom that reads the real one only at a level
 * where automations are shown, and is empty otherwise. A click goes through the function that the
 * caller hands in.
 */
import { atom, useAtomValue } from 'jotai';
import { Bot, Clock, Radio } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { routes, type Route } from '../../../../shared/routes.ts';
import { experienceLevelAtom } from '../../../atoms/appearance.ts';
import { automationsAtom } from '../../../atoms/entities/automations.ts';
import { useNavigationState } from '../../../context/NavigationContext.tsx';
import { getAutomationType } from '../../../lib/automations/automation-type.ts';
import { isNavVisibleAt } from '../../../lib/sidebar/experience-levels.ts';
import type { LinkItem } from '../../../lib/sidebar/sidebar-items.ts';

/**
 * The order here is the order in the sidebar. Each type is compared with the result of
 * getAutomationType and also goes into the entry's id and its route, so it has to be spelled the
 * same in all of them.
 */
const TYPES = [
  { type: 'scheduled', titleKey: 'sidebar.scheduled', Icon: Clock },
  { type: 'event', titleKey: 'sidebar.eventBased', Icon: Radio },
  { type: 'agentic', titleKey: 'sidebar.agentEvents', Icon: Bot },
] as const;

/** Reading the list loads it, which a sidebar without automations doesn't need. */
const listedAtom = atom((get) =>
  isNavVisibleAt(get(experienceLevelAtom), 'nav:automations') ? get(automationsAtom) : [],
);

/** The automations by what fires them, once there is more than one type to tell apart. */
export function useAutomationEntries(go: (route: Route) => void): LinkItem[] {
  const { t } = useTranslation();
  const automations = useAtomValue(listedAtom);
  const state = useNavigationState();
  // Types without automations have a count of 0, which the filter at the end drops.
  const entries = TYPES.map(({ type, titleKey, Icon }): LinkItem => ({
    type: 'link',
    id: `nav:automations:${type}`,
    title: t(titleKey),
    icon: <Icon className="size-3.5" />,
    count: automations.filter(({ event }) => getAutomationType(event) === type).length,
    isActive: state.navigator === 'automations' && state.filter?.automationType === type,
    onClick: () => go(routes.view.automations({ type })),
  })).filter(({ count }) => count);
  // Three scheduled automations alone give one entry, so the result is empty. Add one fired by an
  // event and there are two, with the counts 3 and 1.
  return entries.length > 1 ? entries : [];
}
