import { flattenLabelsWithParentPath } from '@velto/shared/labels/display';
import type { LabelConfig } from '@velto/shared/labels/types';

export interface LabelMenuItem {
  id: string;
  label: string;
  config: LabelConfig;
  /** The names of its ancestors, each followed by " / ". */
  parentPath?: string;
}

const compareNames = (a: string, b: string) => a.localeCompare(b, undefined, { sensitivity: 'base' });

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

/** 3 at the start, 2 at the start of a later word, 1 anywhere. The segment is in lower case. */
export function segmentScore(part: string, segment: string): number {
  const text = part.toLowerCase();
  if (text.startsWith(segment)) return 3;
  if ([...text.matchAll(/[\s_-]/g)].some(({ index }) => text.startsWith(segment, index + 1))) return 2;
  return text.includes(segment) ? 1 : 0;
}

const segmentsOf = (filter: string): string[] =>
  filter
    .toLowerCase()
    .split('/')
    .map((segment) => segment.trim())
    .filter(Boolean);

/** Each segment takes the first fitting part after that of the segment before; 0 when the parts run out. */
function pathScore({ parentPath = '', label }: LabelMenuItem, segments: string[]): number {
  let parts = [...parentPath.split(' / ').filter(Boolean), label];
  let total = 0;
  for (const segment of segments) {
    const index = parts.findIndex((part) => segmentScore(part, segment) > 0);
    if (index < 0) return 0;
    total += segmentScore(parts[index]!, segment);
    parts = parts.slice(index + 1);
  }
  return total;
}

const bestFirst = <Item>(
  items: readonly Item[],
  score: (item: Item) => number,
  compare: (a: Item, b: Item) => number,
) => items.filter((item) => score(item) > 0).toSorted((a, b) => score(b) - score(a) || compare(a, b));

export function filterItems(items: readonly LabelMenuItem[], filter: string): LabelMenuItem[] {
  const segments = segmentsOf(filter);
  if (segments.length === 0) return items.toSorted(compareLabelMenuItems);
  return bestFirst(items, (item) => pathScore(item, segments), compareLabelMenuItems);
}

export function filterSessionStatuses<State extends { label: string }>(
  states: readonly State[],
  filter: string,
): State[] {
  const [segment] = segmentsOf(filter);
  if (!segment) return [...states];
  return bestFirst(
    states,
    ({ label }) => segmentScore(label, segment),
    (a, b) => a.label.localeCompare(b.label),
  );
}
