import { generateLabelSlug } from './ids.ts';
import { changeLabels, createLabel, listLabels } from './operations.ts';
import { findTaskLabel } from './tree.ts';

const MAX_TITLE_WORDS = 4;

interface TaskItemLabel {
  rootId: string;
  itemId: string;
  name: string;
}

/** The id of the label that holds the labels of all tasks; makes it when it is missing. */
export function ensureTaskLabel(root: string): string {
  const label = findTaskLabel(listLabels(root));
  if (!label) return createLabel(root, { name: 'Task', color: 'accent' }).id;
  if (label.valueType === 'number') {
    // Tasks were once told apart by a number on this one label.
    changeLabels(root, (tree) => delete findTaskLabel(tree)!.valueType);
  }
  return label.id;
}

/** A new label that ties the sessions of one task together. */
export function ensureTaskItemLabel(root: string, title: string): TaskItemLabel {
  const rootId = ensureTaskLabel(root);
  const siblings = findTaskLabel(listLabels(root))?.children ?? [];
  const numbers = siblings.map((label) => Number(/^TASK-.*-(\d+)$/i.exec(label.name.trim())?.[1] ?? 0));
  const words = generateLabelSlug(title).split('-').slice(0, MAX_TITLE_WORDS).join('-');
  const name = `TASK-${words || 'task'}-${Math.max(0, ...numbers) + 1}`;
  const { id: itemId } = createLabel(root, { name, color: 'accent', parentId: rootId });
  return { rootId, itemId, name };
}
