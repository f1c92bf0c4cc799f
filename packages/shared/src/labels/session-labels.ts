import { ALL_LABELS_ID, getDescendantIds } from './nodes.ts';
import type { LabelConfig } from './types.ts';
import { extractLabelId } from './values.ts';

interface LabelFilter {
  /** A label id, or "__all__" for any label. */
  labelId: string;
  projectId?: string;
}

interface LabelledSession {
  labels?: readonly string[];
  projectId?: string | null;
}

/** Removes every entry of the label, whatever its value, or adds the label when there is none. */
export function toggleLabelInList(entries: readonly string[], labelId: string): string[] {
  const others = entries.filter((entry) => extractLabelId(entry) !== labelId);
  return others.length < entries.length ? others : [...entries, labelId];
}

/** Tells whether a session carries the filter's label or one below it. Build it once for a whole list. */
export function createLabelFilterTest(filter: LabelFilter, tree: readonly LabelConfig[]) {
  const wanted = new Set([filter.labelId, ...getDescendantIds(tree, filter.labelId)]);
  return ({ labels, projectId }: LabelledSession): boolean => {
    if (filter.projectId && projectId !== filter.projectId) return false;
    if (filter.labelId === ALL_LABELS_ID) return Boolean(labels?.length);
    return labels?.some((entry) => wanted.has(extractLabelId(entry))) ?? false;
  };
}

export const matchesLabelFilter = (
  session: LabelledSession,
  filter: LabelFilter,
  tree: readonly LabelConfig[],
): boolean => createLabelFilterTest(filter, tree)(session);
