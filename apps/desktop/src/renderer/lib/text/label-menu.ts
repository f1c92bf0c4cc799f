/*
 * Builds the entries of a label menu and narrows them, or a list of session statuses, to what was
 * typed. `createLabelMenuItems` flattens the label tree into sorted items that carry their
 * ancestors' names, and `filterItems` scores those names together with the label. Both filters
 * rank through `bestFirst`.
 */
import { flattenLabelsWithParentPath } from '@velto/shared/labels/display';
import type { LabelConfig } from '@velto/shared/labels/types';
import { compareNames, scorePath, segmentScore, segmentsOf } from './rank-by-path.ts';

export interface LabelMenuItem {
  id: string;
  label: string;
  config: LabelConfig;
  /** The names of its ancestors, each followed by " / ". */
  parentPath?: string;
}

/**
 * The id comes last, so that labels with the same name and path still have a fixed order.
 */
export const compareLabelMenuItems = (a: LabelMenuItem, b: LabelMenuItem): number =>
  compareNames(a.label, b.label) || compareNames(a.parentPath ?? '', b.parentPath ?? '') || a.id.localeCompare(b.id);

export const createLabelMenuItems = (
  labels: LabelConfig[],
  excludedLabelIds: readonly string[] = [],
): LabelMenuItem[] =>
  flattenLabelsWithParentPath(labels)
    .filter(({ label }) => !excludedLabelIds.includes(label.id))
    .map(({ label, parentPath }) => ({ id: label.id, label: label.name, config: label, parentPath }))
    .toSorted(compareLabelMenuItems);

/**
 * The path ends in a separator, which leaves an empty piece to drop: "Work / Bugs / " gives Work
 * and Bugs, then the label.
 */
const pathOf = ({ parentPath = '', label }: LabelMenuItem) => [...parentPath.split(' / ').filter(Boolean), label];

/**
 * A score of zero means no match; `compare` only settles equal scores.
 */
const bestFirst = <Item>(
  items: readonly Item[],
  score: (item: Item) => number,
  compare: (a: Item, b: Item) => number,
) => items.filter((item) => score(item) > 0).toSorted((a, b) => score(b) - score(a) || compare(a, b));

export function filterItems(items: readonly LabelMenuItem[], filter: string): LabelMenuItem[] {
  const segments = segmentsOf(filter);
  if (segments.length === 0) return items.toSorted(compareLabelMenuItems);
  return bestFirst(items, (item) => scorePath(pathOf(item), segments), compareLabelMenuItems);
}

export function filterSessionStatuses<State extends { label: string }>(
  states: readonly State[],
  filter: string,
): State[] {
  // A status has no ancestors, so just the first segment counts. Without one, the given order
  // stays.
  const [segment] = segmentsOf(filter);
  if (!segment) return [...states];
  return bestFirst(
    states,
    ({ label }) => segmentScore(label, segment),
    (a, b) => a.label.localeCompare(b.label),
  );
}
