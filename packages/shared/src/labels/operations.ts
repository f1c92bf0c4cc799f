/*
 * Reads and changes the label tree that a workspace keeps on disk. Each change runs as a callback
 * inside changeLabels, which loads the tree, lets the callback edit it in place and then saves it
 * once. Deleting goes further: after the tree is saved, the removed ids are remembered for this
 * process and taken out of the sessions.
 */
import type { EntityColor } from '../colors/types.ts';
import { changeSessions, getLatestField, updateSessionMetadata } from '../sessions/storage.ts';
import { readToChange } from '../workspaces/settings-file.ts';
import { settleAll } from '../utils/settle-all.ts';
import { isLabelConfig, LABEL_CONFIG_FILE, loadLabelConfig, saveLabelConfig } from './config.ts';
import { generateLabelSlug } from './ids.ts';
import { collectAllIds, findLabelById, flattenLabels, getDescendantIds, removeNodeFromTree } from './tree.ts';
import type { LabelConfig, LabelValueType } from './types.ts';
import { extractLabelId } from './values.ts';

interface CreateLabelInput {
  name: string;
  color?: EntityColor;
  valueType?: LabelValueType;
  parentId?: string;
}

interface LabelUpdates {
  name?: string;
  color?: EntityColor;
  /** An empty one makes the label take no value. */
  valueType?: LabelValueType | '' | null;
}

export function listLabels(root: string): LabelConfig[] {
  return loadLabelConfig(root).labels;
}

export function listLabelsFlat(root: string): LabelConfig[] {
  return flattenLabels(listLabels(root));
}

export function getLabel(root: string, id: string): LabelConfig | null {
  return findLabelById(listLabels(root), id) ?? null;
}

export function isValidLabelId(root: string, id: string): boolean {
  return getLabel(root, id) !== null;
}

/** Throws, with the file as it was, when the change does. */
export function changeLabels<T>(root: string, change: (tree: LabelConfig[]) => T): T {
  // Throws for a file that can't be parsed or has the wrong shape, so the save below never
  // replaces a file with a mistake in it.
  readToChange(root, LABEL_CONFIG_FILE, isLabelConfig);
  const config = loadLabelConfig(root);
  // The callback must edit the given array itself, since a new array would not be saved. It must
  // also finish synchronously, because the save follows at once.
  const result = change(config.labels);
  saveLabelConfig(root, config);
  return result;
}

export function createLabel(root: string, input: CreateLabelInput): LabelConfig {
  return changeLabels(root, (tree) => {
    const { name, color, valueType, parentId } = input;
    // Ids are compared across the whole tree, not only among siblings. A name without Latin
    // letters or digits, such as 'バグ', gives an empty slug and falls back to 'label'.
    const id = findFreeId(generateLabelSlug(name) || 'label', collectAllIds(tree));
    const label: LabelConfig = { id, name, ...(color && { color }), ...(valueType && { valueType }) };
    getSiblings(tree, parentId, `Parent label '${parentId}' not found`).push(label);
    return label;
  });
}

export function updateLabel(root: string, id: string, updates: LabelUpdates): LabelConfig {
  return changeLabels(root, (tree) => {
    const label = findLabelById(tree, id);
    if (!label) throw new Error(`Label '${id}' not found`);
    // The id stays the same when the name changes, so session entries, which hold the id, still
    // point to this label.
    if (updates.name !== undefined) label.name = updates.name;
    if (updates.color !== undefined) label.color = updates.color;
    // A type is set, a missing key changes nothing, and a key that is present with '', null or
    // undefined removes the type.
    if (updates.valueType) label.valueType = updates.valueType;
    else if ('valueType' in updates) delete label.valueType;
    return label;
  });
}

/** By workspace folder, what this process has deleted. */
const deletedIds = new Map<string, ReadonlySet<string>>();

/** A window sends a session's whole list, and may not have heard of a deletion yet. */
export function withoutDeletedLabels(root: string, entries: readonly string[]): string[] {
  // An id that was deleted and later made again counts as live. The map is asked first, so the
  // label file is read only for ids deleted by this process.
  const isDeleted = (id: string) => deletedIds.get(root)?.has(id) && !isValidLabelId(root, id);
  return entries.filter((entry) => !isDeleted(extractLabelId(entry)));
}

/** Removes the label with everything beneath it, from the tree and from all sessions. */
export async function deleteLabel(root: string, id: string): Promise<{ stripped: number }> {
  const removed = changeLabels(root, (tree) => {
    // Collected before the removal, because the descendants can't be looked up once the label is
    // out of the tree.
    const ids = [id, ...getDescendantIds(tree, id)];
    if (!removeNodeFromTree(tree, id)) throw new Error(`Label '${id}' not found`);
    return ids;
  });
  // Recorded before the sessions are rewritten, so withoutDeletedLabels already filters a list
  // that arrives in the meantime.
  deletedIds.set(root, new Set([...(deletedIds.get(root) ?? []), ...removed]));
  return { stripped: await stripLabels(root, new Set(removed)) };
}

/**
 * Takes off this one id only; labels beneath it stay on the sessions, and the tree is not touched.
 */
export function stripLabelFromSessions(root: string, id: string): Promise<number> {
  return stripLabels(root, new Set([id]));
}

/** Names each sibling once; one that is left out keeps its place behind the others. */
export function reorderLabels(root: string, parentId: string | null | undefined, orderedIds: readonly string[]): void {
  changeLabels(root, (tree) => {
    const siblings = parentId == null ? tree : getChildren(tree, parentId);
    // A set of label objects, so an id that is given twice counts once, at its first place.
    const ordered = new Set(
      orderedIds.map((id) => {
        const label = siblings.find((sibling) => sibling.id === id);
        if (!label) throw new Error(`Invalid label ID for reorder: '${id}'`);
        return label;
      }),
    );
    // A set keeps the first place of each item: siblings a, b, c with the order b, a become b, a,
    // c. The splice fills the same array, which is the one the tree holds.
    siblings.splice(0, siblings.length, ...new Set([...ordered, ...siblings]));
  });
}

export function moveLabel(root: string, id: string, newParentId?: string | null): void {
  changeLabels(root, (tree) => {
    // Must run before the removal, which would take the descendants out of the tree too. Moving a
    // label into itself passes this check and fails below, where the target can no longer be
    // found.
    if (newParentId != null && getDescendantIds(tree, id).includes(newParentId)) {
      throw new Error(`Cannot move label '${id}' into its own descendant '${newParentId}'`);
    }
    const label = removeNodeFromTree(tree, id);
    if (!label) throw new Error(`Label '${id}' not found`);
    getSiblings(tree, newParentId, `Target parent '${newParentId}' not found`).push(label);
  });
}

/** One update for each session, with all removed labels taken out at once. */
async function stripLabels(root: string, removed: ReadonlySet<string>): Promise<number> {
  let stripped = 0;
  const updates = await changeSessions(root, (session) => {
    const labels = getLatestField(root, session, 'labels') ?? [];
    // Holds ids rather than entries, so 'chat::1' and 'chat::2' on one session add one to the
    // count.
    const gone = new Set(labels.map(extractLabelId).filter((labelId) => removed.has(labelId)));
    if (gone.size === 0) return undefined;
    stripped += gone.size;
    const kept = labels.filter((entry) => !gone.has(extractLabelId(entry)));
    return updateSessionMetadata(root, session.id, { labels: kept });
  });
  // The tree is already saved at this point, so an error tells of sessions that kept the label,
  // not of a deletion undone.
  await settleAll(updates, (count) => `The label could not be taken off ${count} of its sessions`);
  return stripped;
}

function findFreeId(slug: string, taken: ReadonlySet<string>): string {
  let id = slug;
  // Counting starts at 2, so a second 'bug' becomes 'bug-2'. The number is added after the slug
  // was cut, so an id can be longer than the slug limit.
  for (let number = 2; taken.has(id); number++) id = `${slug}-${number}`;
  return id;
}

/** The list that a new child goes into. */
function getSiblings(tree: LabelConfig[], parentId: string | null | undefined, notFound: string): LabelConfig[] {
  if (parentId == null) return tree;
  const parent = findLabelById(tree, parentId);
  if (!parent) throw new Error(notFound);
  // Stores the new list on the parent itself; otherwise the pushed child would not be part of the
  // tree.
  return (parent.children ??= []);
}

/**
 * Unlike getSiblings, refuses a parent without a list instead of giving it an empty one.
 */
function getChildren(tree: LabelConfig[], parentId: string): LabelConfig[] {
  const parent = findLabelById(tree, parentId);
  if (!parent) throw new Error(`Parent label '${parentId}' not found`);
  if (!parent.children) throw new Error(`Parent label '${parentId}' has no children`);
  return parent.children;
}
