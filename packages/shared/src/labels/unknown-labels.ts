import { isValidLabelIdFormat } from './ids.ts';
import { createLabel, isValidLabelId, listLabels } from './operations.ts';
import { getLabelDisplayName } from './tree.ts';
import { formatLabelEntry, parseLabelEntry } from './values.ts';

/** Makes the labels that the entries name but the workspace lacks, and returns the entries to use instead. */
export function ensureLabelsExist(root: string, entries: readonly string[]): string[] {
  return entries.map((entry) => {
    const { id, rawValue } = parseLabelEntry(entry);
    if (isValidLabelId(root, id) || !isValidLabelIdFormat(id)) return entry;
    const name = getLabelDisplayName([], id);
    // A long id is cut when its label is made; each run of an automation would make another.
    const label =
      listLabels(root).find((one) => one.name === name) ?? createLabel(root, { name, color: 'foreground/50' });
    return formatLabelEntry(label.id, rawValue);
  });
}
