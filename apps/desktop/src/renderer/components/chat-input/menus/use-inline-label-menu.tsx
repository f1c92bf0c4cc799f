import { parseLabelEntry } from '@velto/shared/labels/values';
import type { TFunction } from 'i18next';
import { Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { createLabelMenuItems, filterItems, filterSessionStatuses } from '../../../lib/text/label-menu.ts';
import { LabelIcon } from '../../entities/labels/LabelIcon.tsx';
import { StatusMark, useStatusLabel } from '../../entities/statuses/session-status.tsx';
import type { LabelProps } from '../composer/composer-props.ts';
import type { InlineMenuContent } from './InlineMenu.tsx';

/** "#123" is a number in a sentence, and a label that the chat has already needs no twin. */
function offerNewLabel(
  query: string,
  { labels = [], onLabelAdd, onAddLabel }: LabelProps,
  t: TFunction,
): InlineMenuContent | null {
  if (!onLabelAdd || !onAddLabel || /^\d/.test(query)) return null;
  if (filterItems(createLabelMenuItems(labels), query).length > 0) return null;
  const row = { id: 'add', icon: <Plus />, label: t('sidebarMenu.addNewLabel'), run: () => onAddLabel(query) };
  return { name: t('composer.labels'), sections: [{ id: 'labels', rows: [row] }], width: 240, startsUnselected: true };
}

/** The "#" menu: the chat's state, and the labels that it doesn't have yet. */
export function useInlineLabelMenu(query: string | undefined, props: LabelProps): InlineMenuContent | null {
  const { t } = useTranslation();
  const labelOf = useStatusLabel();
  if (query === undefined) return null;
  const { labels = [], sessionLabels = [], sessionStatuses = [], onLabelAdd, onSessionStatusChange } = props;
  const applied = sessionLabels.map((entry) => parseLabelEntry(entry).id);
  const labelRows = filterItems(createLabelMenuItems(onLabelAdd ? labels : [], applied), query).map((item) => ({
    id: item.id,
    icon: <LabelIcon label={item.config} />,
    prefix: item.parentPath,
    label: item.label,
    run: () => onLabelAdd?.(item.id),
  }));
  const states = sessionStatuses.map((status) => ({ ...status, label: labelOf(status) }));
  const stateRows = filterSessionStatuses(onSessionStatusChange ? states : [], query).map((status) => ({
    id: status.id,
    icon: <StatusMark status={status} />,
    label: status.label,
    isActive: status.id === props.currentSessionStatus,
    run: () => onSessionStatusChange?.(status.id),
  }));
  if (labelRows.length + stateRows.length === 0) return offerNewLabel(query, props, t);
  const hasBoth = labelRows.length > 0 && stateRows.length > 0;
  const sections = [
    { id: 'states', label: hasBoth ? t('composer.states') : undefined, rows: stateRows },
    { id: 'labels', label: hasBoth ? t('composer.labels') : undefined, rows: labelRows },
  ];
  return { name: t('composer.labels'), sections, width: 240 };
}
