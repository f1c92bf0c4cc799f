/*
 * Sorts label entries into accepted and refused ones. Each entry is split into label and value,
 * looked up in the flattened tree and checked against the label's value type; a refusal is
 * recorded with its reason under the entry's original text.
 */
import { flattenLabels } from './tree.ts';
import type { LabelConfig } from './types.ts';
import { parseLabelEntry, validateLabelValue, VALUE_SEPARATOR } from './values.ts';

interface LabelResolution {
  /** Accepted entries, each with the label's id in place of its name. */
  resolved: string[];
  unknown: string[];
  /**
   * The ids of all labels in the tree, whatever the entries were.
   */
  available: string[];
  /** Why each unknown entry was refused. */
  reasons: Record<string, string>;
}

/** Checks the labels that an agent wrote, by id or by name, against the workspace's own. */
export function resolveSessionLabels(entries: readonly string[], tree: readonly LabelConfig[]): LabelResolution {
  const labels = flattenLabels(tree);
  const resolution: LabelResolution = { resolved: [], unknown: [], available: labels.map(({ id }) => id), reasons: {} };
  for (const entry of entries) {
    const { id, rawValue } = parseLabelEntry(entry);
    const label = findByIdOrName(labels, id);
    const reason = findObjection(label, id, rawValue);
    if (reason || !label) {
      resolution.unknown.push(entry);
      // A missing label always yields a reason, so it is set whenever this branch runs.
      resolution.reasons[entry] = reason!;
    } else {
      // Compares with undefined because an empty value is still a value: 'note::' keeps its
      // separator.
      resolution.resolved.push(rawValue === undefined ? label.id : `${label.id}${VALUE_SEPARATOR}${rawValue}`);
    }
  }
  return resolution;
}

function findByIdOrName(labels: readonly LabelConfig[], text: string): LabelConfig | undefined {
  const name = text.toLowerCase();
  // An exact id anywhere in the tree beats a name. Names match in any letter case, and the first
  // in tree order wins.
  return labels.find((label) => label.id === text) ?? labels.find((label) => label.name.toLowerCase() === name);
}

/**
 * Returns undefined when the entry can be accepted.
 */
function findObjection(label: LabelConfig | undefined, id: string, rawValue?: string): string | undefined {
  if (!label) return rawValue === undefined ? 'unknown label' : `label "${id}" is not configured`;
  if (rawValue === undefined) return undefined;
  const { valueType } = label;
  if (!valueType) return `label "${label.id}" doesn't accept a value (no valueType configured)`;
  if (validateLabelValue(rawValue, valueType)) return undefined;
  return `label "${label.id}" expects a ${valueType} value, got "${rawValue}"`;
}
