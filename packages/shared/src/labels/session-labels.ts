import { ALL_LABELS_ID, getDescendantIds } from './nodes.ts';
import type { LabelConfig } from './types.ts';
import { extractLabelId } from './values.ts';

export interface LabelFilter {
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

/** True when the session carries the filter's label or one below it. */
export function matchesLabelFilter(
  session: LabelledSession,
  filter: LabelFilter,
  tree: readonly LabelConfig[],
): boolean {
  if (filter.projectId && session.projectId !== filter.projectId) return false;
  const entries = session.labels ?? [];
  if (filter.labelId === ALL_LABELS_ID) return entries.length > 0;
  const wanted = new Set([filter.labelId, ...getDescendantIds(tree, filter.labelId)]);
  return entries.some((entry) => wanted.has(extractLabelId(entry)));
}
