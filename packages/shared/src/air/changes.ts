import { GROUP_SESSION_FIELDS, RUN_FIELDS } from './canvas.ts';
import { compact } from '../utils/compact.ts';
import { hasCycle, pruneEdges, wouldCycle } from './order.ts';
import { applyRecordChanges, recordChanges, type RecordChanges } from './record-changes.ts';
import type { AirBlock, AirCanvas, AirEdge, AirFolder, AirFrame, AirGroup } from './types.ts';

/**
 * What one editor did, by record and field, so that it can be laid over a canvas that others have changed meanwhile.
 * Laying it over twice does no harm. Name, icon, run states and the sessions of chat nodes are never part of it.
 */
export interface CanvasChanges {
  blocks?: RecordChanges<AirBlock>;
  groups?: RecordChanges<AirGroup>;
  frames?: RecordChanges<AirFrame>;
  folders?: RecordChanges<AirFolder>;
  edges?: { added: AirEdge[]; removed: AirEdge[] };
  /** Empty when they were cleared. */
  instructions?: string;
}

/** Restoring a past answer is an edit, and sets `ranAt`. */
const NOT_EDITED = RUN_FIELDS.filter((field) => field !== 'ranAt');

const edgeKey = ({ from, to }: AirEdge) => `${from}/${to}`;

function edgesMissingIn(others: AirEdge[], edges: AirEdge[]): AirEdge[] {
  if (others === edges) return [];
  const known = new Set(others.map(edgeKey));
  return edges.filter((edge) => !known.has(edgeKey(edge)));
}

export function canvasChanges(before: AirCanvas, after: AirCanvas): CanvasChanges {
  if (before === after) return {};
  const added = edgesMissingIn(before.edges, after.edges);
  const removed = edgesMissingIn(after.edges, before.edges);
  const instructions = after.instructions ?? '';
  return compact({
    blocks: recordChanges(before.blocks, after.blocks, NOT_EDITED),
    groups: recordChanges(before.groups, after.groups, GROUP_SESSION_FIELDS),
    frames: recordChanges(before.frames, after.frames),
    folders: recordChanges(before.folders, after.folders),
    edges: added.length + removed.length > 0 ? { added, removed } : undefined,
    instructions: instructions === (before.instructions ?? '') ? undefined : instructions,
  });
}

export const hasChanges = (changes: CanvasChanges): boolean => Object.keys(changes).length > 0;

/** Records and lists that it doesn't touch stay the same objects. */
export function applyCanvasChanges(canvas: AirCanvas, changes: CanvasChanges): AirCanvas {
  const blocks = applyRecordChanges(canvas.blocks, changes.blocks) ?? [];
  const ids = new Set(blocks.map(({ id }) => id));
  return compact({
    ...canvas,
    blocks,
    edges: changes.edges || changes.blocks?.removed.length ? applyEdges(blocks, canvas.edges, changes) : canvas.edges,
    groups: tidyHolders(applyRecordChanges(canvas.groups, changes.groups), ids, newHolders(changes.groups)),
    frames: tidyHolders(applyRecordChanges(canvas.frames, changes.frames), ids),
    folders: tidyHolders(applyRecordChanges(canvas.folders, changes.folders), ids, newHolders(changes.folders)),
    instructions: changes.instructions === undefined ? canvas.instructions : changes.instructions || undefined,
  });
}

/** Two editors can each draw one half of a loop; the later half is left out. */
function applyEdges(blocks: AirBlock[], current: AirEdge[], changes: CanvasChanges): AirEdge[] {
  const edges = edgesMissingIn(changes.edges?.removed ?? [], current);
  const added = edgesMissingIn(edges, changes.edges?.added ?? []).filter(({ from, to }) => from !== to);
  const all = [...edges, ...added];
  if (!hasCycle({ blocks, edges: all })) return pruneEdges({ blocks, edges: all });
  for (const edge of added) {
    if (!wouldCycle({ blocks, edges }, edge.from, edge.to)) edges.push(edge);
  }
  return pruneEdges({ blocks, edges });
}

interface Holder {
  id: string;
  blockIds: string[];
}

/** For each block that the changes put somewhere, the id of what holds it now. */
function newHolders<T extends Holder>(changes: RecordChanges<T> | undefined): Map<string, string> {
  const holders = new Map<string, string>();
  for (const { record } of changes?.added ?? []) for (const id of record.blockIds) holders.set(id, record.id);
  for (const change of changes?.changed ?? []) {
    for (const id of change.lists.blockIds?.added ?? []) holders.set(id, change.id);
  }
  return holders;
}

/** Takes out the blocks that are gone or went elsewhere, and drops what is left empty by that. */
function tidyHolders<T extends Holder>(
  holders: T[] | undefined,
  existing: ReadonlySet<string>,
  moved = new Map<string, string>(),
): T[] | undefined {
  const present = new Set(holders?.map(({ id }) => id));
  const belongs = (blockId: string, { id }: T) => {
    const holderId = moved.get(blockId) ?? id;
    return existing.has(blockId) && (holderId === id || !present.has(holderId));
  };
  const isTidy = (holder: T) => holder.blockIds.every((id) => belongs(id, holder));
  if (!holders || holders.every(isTidy)) return holders;
  return holders.flatMap((holder) => {
    if (isTidy(holder)) return [holder];
    const blockIds = holder.blockIds.filter((id) => belongs(id, holder));
    return blockIds.length > 0 ? [{ ...holder, blockIds }] : [];
  });
}
