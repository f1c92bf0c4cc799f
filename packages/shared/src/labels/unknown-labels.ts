import { isValidLabelIdFormat } from './ids.ts';
import { createLabel, isValidLabelId } from './operations.ts';
import { getLabelDisplayName } from './tree.ts';
import { formatLabelEntry, parseLabelEntry } from './values.ts';

/** Makes the labels that the entries name but the workspace lacks, and returns the entries to use instead. */
export function ensureLabelsExist(root: string, entries: readonly string[]): string[] {
  return entries.map((entry) => {
    const { id, rawValue } = parseLabelEntry(entry);
    if (isValidLabelId(root, id) || !isValidLabelIdFormat(id)) return entry;
    const label = createLabel(root, { name: getLabelDisplayName([], id), color: 'foreground/50' });
    return formatLabelEntry(label.id, rawValue);
  });
}
