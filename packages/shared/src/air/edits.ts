/*
 * Applies a list of edits from an agent to a canvas. `applyCanvasEdits` looks up the operation for
 * each edit's `op`, hands it the canvas as the earlier edits left it, and merges the fields that
 * come back. An operation throws when it refuses, and otherwise returns the changed parts with a
 * line telling what was done. Loops are looked for once, after the last edit. `withStoredMode` is
 * a separate step that `applyCanvasEdits` does not take itself.
 */
import { chatNodeOf, findBlock, isLive } from './canvas.ts';
import { compact } from '../utils/compact.ts';
import { clearRow, rightEdge, STEP_X, topEdge } from './layout.ts';
import { hasCycle } from './order.ts';
import { blockOfStep, checkSources, type BuildInput } from './process.ts';
import { settingsOf, type AirBlockSettings } from './settings.ts';
import type { AirBlock, AirCanvas } from './types.ts';

/** As an agent sends it: which fields count depends on `op`, and any of them may be missing. */
export interface CanvasEdit extends AirBlockSettings {
  op: string;
  block?: string;
  prompt?: string;
  after?: string[];
  enabled?: boolean;
  from?: string;
  to?: string;
  group?: string;
  name?: string;
  /** By the name that a person sees. */
  permission_mode?: string;
}

/**
 * The keys are `unknown` because the mode comes from an agent and may be anything; a value not
 * listed finds nothing.
 */
const STORED_MODES = new Map<unknown, AirBlock['permissionMode']>([
  ['explore', 'safe'],
  ['ask', 'ask'],
  ['execute', 'allow-all'],
]);

export function withStoredMode(edit: CanvasEdit): CanvasEdit {
  const { permission_mode: shownMode, ...rest } = edit;
  const permissionMode = STORED_MODES.get(shownMode);
  // With a missing or unlisted mode the same edit object comes back, `permission_mode` included.
  return permissionMode ? { ...rest, permissionMode } : edit;
}

type Operation = (edit: CanvasEdit, input: BuildInput) => [changed: Partial<AirCanvas>, line: string];

/**
 * A deleted block is still in `canvas.blocks`, but is refused just like an unknown id. `what`
 * names the role of the block in the message.
 */
function requireBlock(canvas: AirCanvas, what: string, id = ''): AirBlock {
  const block = findBlock(canvas, id);
  if (!block || !isLive(block)) throw new Error(`Air: ${what} "${id}" is not a block on this canvas.`);
  return block;
}

const withBlock = ({ blocks }: AirCanvas, block: AirBlock) => ({
  blocks: blocks.map((other) => (other.id === block.id ? block : other)),
});

const addStep: Operation = (edit, { canvas, newId, now, knownSources }) => {
  const { prompt = '', after = [], sources } = edit;
  if (!prompt.trim()) throw new Error('Air: a step needs a prompt.');
  // An id given twice would otherwise make two equal edges.
  const feeders = [...new Set(after)].map((id) => requireBlock(canvas, 'the step it follows', id));
  checkSources('a new step', sources, knownSources);
  // A feeder inside a chat node is placed by the node's position, not by its own.
  const places = feeders.map((feeder) => chatNodeOf(canvas, feeder.id) ?? feeder);
  // One step to the right of the rightmost feeder, so that edges run from left to right; without
  // feeders, to the right of the whole canvas.
  const x = (places.length > 0 ? Math.max(...places.map((place) => place.x)) : rightEdge(canvas)) + STEP_X;
  const sumY = places.reduce((sum, place) => sum + place.y, 0);
  // The wanted row is the average of the feeders: y of 100 and 300 gives 200. `clearRow` has the
  // last word on it.
  const y = clearRow(canvas, x, places.length > 0 ? Math.round(sumY / places.length) : topEdge(canvas));
  const block = blockOfStep({ prompt, ...settingsOf(edit) }, { id: newId(), x, y, createdAt: now });
  const edges = feeders.map(({ id }) => ({ from: id, to: block.id }));
  return [{ blocks: [...canvas.blocks, block], edges: [...canvas.edges, ...edges] }, `added ${block.id}`];
};

const updateBlock: Operation = (edit, { canvas, knownSources }) => {
  const { prompt, sources, enabled } = edit;
  const block = requireBlock(canvas, 'the block to change', edit.block);
  checkSources(`block ${block.id}`, sources, knownSources);
  const fields: Partial<AirBlock> = { prompt, enabled, ...settingsOf(edit) };
  // Fields that the edit leaves out are undefined, and without `compact` they would overwrite what
  // the block has.
  return [withBlock(canvas, { ...block, ...compact(fields) }), `changed ${block.id}`];
};

/**
 * A loop is not refused here, since a later `disconnect` in the same list may open it again.
 */
const connect: Operation = (edit, { canvas }) => {
  const from = requireBlock(canvas, 'the block it comes from', edit.from).id;
  const to = requireBlock(canvas, 'the block it goes to', edit.to).id;
  if (from === to) throw new Error('Air: a block cannot feed itself.');
  // Repeating a connection is no error: nothing changes, and the agent is told so.
  if (canvas.edges.some((edge) => edge.from === from && edge.to === to)) {
    return [{}, `${from} → ${to} was already connected`];
  }
  return [{ edges: [...canvas.edges, { from, to }] }, `connected ${from} → ${to}`];
};

/**
 * The ends are not looked up as blocks, so an edge of a deleted block can be removed too. An
 * unchanged length means that no edge matched.
 */
const disconnect: Operation = ({ from = '', to = '' }, { canvas }) => {
  const edges = canvas.edges.filter((edge) => edge.from !== from || edge.to !== to);
  if (edges.length === canvas.edges.length) throw new Error(`Air: ${from} → ${to} is not a connection on this canvas.`);
  return [{ edges }, `disconnected ${from} → ${to}`];
};

/**
 * What the agent calls a group is a record in `canvas.frames`, not in `canvas.groups`.
 */
const renameGroup: Operation = ({ group = '', name = '' }, { canvas: { frames = [] } }) => {
  if (!frames.some(({ id }) => id === group)) throw new Error(`Air: "${group}" is not a group on this canvas.`);
  if (!name.trim()) throw new Error('Air: a group needs a name.');
  const renamed = frames.map((frame) => (frame.id === group ? { ...frame, name: name.trim() } : frame));
  return [{ frames: renamed }, `renamed ${group}`];
};

const removeBlock: Operation = (edit, { canvas, now }) => {
  const block = requireBlock(canvas, 'the block to remove', edit.block);
  // The block is only marked: it stays in the list and keeps its edges, but later edits in the
  // same list can no longer use it.
  return [withBlock(canvas, { ...block, deletedAt: now }), `binned ${block.id}`];
};

const OPERATIONS = new Map<string, Operation>([
  ['add_step', addStep],
  ['update_block', updateBlock],
  ['connect', connect],
  ['disconnect', disconnect],
  ['rename_group', renameGroup],
  ['remove_block', removeBlock],
]);

/** All or nothing; a refusal is thrown, in words from which the agent can correct itself. */
export function applyCanvasEdits(input: BuildInput & { edits: readonly CanvasEdit[] }): {
  canvas: AirCanvas;
  done: string[];
} {
  if (input.edits.length === 0) throw new Error('Air: no changes were given.');
  // Edits go into this copy, so a refusal halfway leaves the caller's canvas as it was.
  let canvas = { ...input.canvas, updatedAt: input.now };
  const done: string[] = [];
  for (const edit of input.edits) {
    const operation = OPERATIONS.get(edit.op);
    if (!operation) continue;
    const [changed, line] = operation(edit, { ...input, canvas });
    canvas = Object.assign({}, canvas, changed);
    done.push(line);
  }
  // Only the end result counts. With a → b → c, connecting c → a and then disconnecting a → b
  // passes, though there was a loop in between.
  if (hasCycle(canvas)) throw new Error('Air: those changes would form a loop — a block cannot end up feeding itself.');
  return { canvas, done };
}
