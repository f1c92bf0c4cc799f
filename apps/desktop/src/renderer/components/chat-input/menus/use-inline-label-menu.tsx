/*
 * Builds the content of the "#" menu from the text behind the sign. Session states and labels are
 * filtered separately, and each list stays empty unless the parent passed the callback that
 * applies its choice. If neither has a row left, the menu falls back to a single row that creates
 * a label from the query. Rows carry a `run` callback and no text to insert, so choosing one
 * changes the chat's labels or state.
 */
import type { LabelConfig } from '@velto/shared/labels/types';
import { parseLabelEntry } from '@velto/shared/labels/values';
import { toSearched } from '@velto/shared/utils/searched-text';
import type { TFunction } from 'i18next';
import { Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import {
  createLabelMenuItems,
  filterItems,
  filterSessionStatuses,
  type LabelMenuItem,
} from '../../../lib/text/label-menu.ts';
import { LabelIcon } from '../../entities/labels/LabelIcon.tsx';
import { StatusMark, useStatusLabel } from '../../entities/statuses/session-status.tsx';
import type { LabelProps } from '../composer/composer-props.ts';
import type { InlineMenuContent } from './InlineMenu.tsx';

/** "#123" is a number in a sentence. */
function offerNewLabel(query: string, { onLabelAdd, onAddLabel }: LabelProps, t: TFunction): InlineMenuContent | null {
  // Both callbacks must be present, though the row calls only `onAddLabel`. An empty query passes
  // the digit test.
  if (!onLabelAdd || !onAddLabel || /^\d/.test(query)) return null;
  const row = { id: 'add', icon: <Plus />, label: t('sidebarMenu.addNewLabel'), run: () => onAddLabel(query) };
  return { name: t('composer.labels'), sections: [{ id: 'labels', rows: [row] }], width: 240, startsUnselected: true };
}

/** The labels that the chat doesn't have yet, and one that it has where the text can mean no other. */
function findOffered(labels: LabelConfig[], applied: readonly string[], query: string): LabelMenuItem[] {
  const found = filterItems(createLabelMenuItems(labels), query);
  const missing = found.filter(({ id }) => !applied.includes(id));
  // With "Due" applied, "due" names it exactly, so "Due" stays in the list beside "Due soon"; "d"
  // names nothing exactly and leaves only "Due soon". Where every match is applied already, as
  // "Week" for "we", the matches are shown rather than the row for a new label.
  const isNamed = found.some(({ id, label }) => applied.includes(id) && toSearched(label) === toSearched(query));
  return query && (isNamed || missing.length === 0) ? found : missing;
}

/** The "#" menu: the chat's state and its labels. */
export function useInlineLabelMenu(query: string | undefined, props: LabelProps): InlineMenuContent | null {
  const { t } = useTranslation();
  const labelOf = useStatusLabel();
  // Must stay below the hooks, which have to run in the same order at every render.
  if (query === undefined) return null;
  const { labels = [], sessionLabels = [], sessionStatuses = [], onLabelAdd, onSessionStatusChange } = props;
  const applied = sessionLabels.map((entry) => parseLabelEntry(entry).id);
  const labelRows = findOffered(onLabelAdd ? labels : [], applied, query).map((item) => ({
    id: item.id,
    icon: <LabelIcon label={item.config} />,
    prefix: item.parentPath,
    label: item.label,
    isActive: applied.includes(item.id),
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
  // Headings only tell the two lists apart, so a list that stands alone gets none.
  const hasBoth = labelRows.length > 0 && stateRows.length > 0;
  const sections = [
    { id: 'states', label: hasBoth ? t('composer.states') : undefined, rows: stateRows },
    { id: 'labels', label: hasBoth ? t('composer.labels') : undefined, rows: labelRows },
  ];
  return { name: t('composer.labels'), sections, width: 240 };
}
