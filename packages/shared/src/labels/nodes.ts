import type { LabelConfig } from './types.ts';
import { extractLabelId } from './values.ts';

type Tree = readonly LabelConfig[];

/** Stands in a filter for "carries any label". */
export const ALL_LABELS_ID = '__all__';

const TASK_LABEL = 'task';

/** Parents before their children, siblings in list order. */
export function flattenLabels(tree: Tree): LabelConfig[] {
  return tree.flatMap((label) => [label, ...flattenLabels(label.children ?? [])]);
}

export function findLabelById(tree: Tree, id: string): LabelConfig | undefined {
  for (const label of tree) {
    const found = label.id === id ? label : findLabelById(label.children ?? [], id);
    if (found) return found;
  }
  return undefined;
}

export function collectAllIds(tree: Tree): Set<string> {
  return new Set(flattenLabels(tree).map((label) => label.id));
}

/** The ids beneath a label, at every depth. */
export function getDescendantIds(tree: Tree, id: string): string[] {
  return flattenLabels(findLabelById(tree, id)?.children ?? []).map((label) => label.id);
}

/** For an id without a definition, a name made from the id. */
export function getLabelDisplayName(tree: Tree, id: string): string {
  const name = findLabelById(tree, id)?.name;
  if (name !== undefined) return name;
  return id
    .split('-')
    .map((word) => word.slice(0, 1).toUpperCase() + word.slice(1))
    .join(' ');
}

/** The root label whose children tie the sessions of one task together. */
export function findTaskLabel(tree: Tree): LabelConfig | undefined {
  return tree.find((label) => label.id === TASK_LABEL || label.name.trim().toLowerCase() === TASK_LABEL);
}

/** The label of the task that a session belongs to. */
export function findTaskItemLabelId(entries: readonly string[], tree: Tree): string | undefined {
  const taskLabel = entries.length > 0 ? findTaskLabel(tree) : undefined;
  if (!taskLabel) return undefined;
  const items = new Set(flattenLabels(taskLabel.children ?? []).map((label) => label.id));
  return entries.map(extractLabelId).find((id) => items.has(id));
}

/** The label by which a board finds the sessions of one task. */
export function resolveTaskScopeLabelId(entries: readonly string[], tree: Tree): string | undefined {
  return findTaskItemLabelId(entries, tree);
}

/** Takes the label with its whole subtree out of the tree and returns it. */
export function removeNodeFromTree(tree: LabelConfig[], id: string): LabelConfig | undefined {
  const index = tree.findIndex((label) => label.id === id);
  if (index >= 0) return tree.splice(index, 1)[0];
  for (const label of tree) {
    const removed = label.children && removeNodeFromTree(label.children, id);
    if (removed) return removed;
  }
  return undefined;
}
