/*
 * Copies blocks, chats and frames within a canvas, and returns a new canvas with a map from old
 * ids to new ones, leaving the given canvas as it was. Each exported function chooses the blocks
 * and how far their copies move, then `copyBlocks` makes the copies and their edges. Chats and
 * frames are added afterwards, since their lists of blocks need the new ids.
 */
import {
  GROUP_SESSION_FIELDS,
  isLive,
  newBlockId,
  withFieldsOf,
  type AirBlock,
  type AirCanvas,
  type AirGroup,
} from '@velto/shared/air/spec';
import { compact } from '@velto/shared/utils/compact';
import { DUPLICATE_OFFSET_Y, type Point } from './edit-operations.ts';

const GROUP_GAP = 48;
const DEFAULT_GROUP_H = 720;

export interface Duplication {
  canvas: AirCanvas;
  /** From the id of a block to that of its copy. */
  copies: ReadonlyMap<string, string>;
}

interface CopyPlan {
  blocks: AirBlock[];
  offsetOf: (block: AirBlock) => Point;
  /** Whether blocks that are not copied feed the copies too. */
  keepsInputs: boolean;
  now: number;
}

/**
 * Keeps the order of the canvas, not of `ids`, and drops ids that are unknown or binned.
 */
function liveOf({ blocks }: AirCanvas, ids: readonly string[]): AirBlock[] {
  const wanted = new Set(ids);
  return blocks.filter((block) => wanted.has(block.id) && isLive(block));
}

/**
 * Moves by the spread of the tops plus the usual offset, so the highest copy starts that offset
 * below the lowest original's top: tops of 0 and 460 give 460 plus the offset. Needs at least one
 * block, or the result is infinite.
 */
function dropBelow(blocks: AirBlock[]): Point {
  const tops = blocks.map(({ y }) => y);
  return { x: 0, y: Math.max(...tops) - Math.min(...tops) + DUPLICATE_OFFSET_Y };
}

/**
 * Only a finished block keeps its status and `ranAt`. A copy of one that runs or failed starts
 * idle, as no run belongs to it.
 */
function copyOf(block: AirBlock, offset: Point, now: number): AirBlock {
  const isDone = block.status === 'done';
  return compact({
    ...block,
    id: newBlockId(),
    x: block.x + offset.x,
    y: block.y + offset.y,
    status: isDone ? 'done' : 'idle',
    createdAt: now,
    sessionId: undefined,
    startedAt: undefined,
    error: undefined,
    ranAt: isDone ? block.ranAt : undefined,
  });
}

function copyBlocks(canvas: AirCanvas, { blocks, offsetOf, keepsInputs, now }: CopyPlan): Duplication {
  const made = new Map(blocks.map((block) => [block.id, copyOf(block, offsetOf(block), now)]));
  const copies = new Map([...made].map(([id, copy]) => [id, copy.id]));
  // An edge is copied only if its target is. Copying "b" of a → b → c gives a → b′ when inputs are
  // kept, and never b′ → c, so blocks outside get no new input.
  const edges = canvas.edges.flatMap((edge) => {
    const from = copies.get(edge.from) ?? (keepsInputs ? edge.from : undefined);
    const to = copies.get(edge.to);
    return from && to ? [{ from, to }] : [];
  });
  return {
    canvas: { ...canvas, blocks: [...canvas.blocks, ...made.values()], edges: [...canvas.edges, ...edges] },
    copies,
  };
}

export function duplicateBlock(canvas: AirCanvas, id: string, now: number): Duplication {
  const blocks = canvas.blocks.filter((block) => block.id === id);
  return copyBlocks(canvas, { blocks, offsetOf: () => dropBelow(blocks), keepsInputs: true, now });
}

/**
 * The shift that brings the top left corner of the box around all places to the point.
 */
function offsetTo(point: Point, places: Point[]): Point {
  return { x: point.x - Math.min(...places.map(({ x }) => x)), y: point.y - Math.min(...places.map(({ y }) => y)) };
}

/** A chat node is copied as a chat node, without the session that it would continue. */
export function duplicateBlocks(canvas: AirCanvas, ids: readonly string[], now: number, point?: Point): Duplication {
  const blocks = liveOf(canvas, ids);
  const holders = new Map((canvas.groups ?? []).flatMap((group) => group.blockIds.map((id) => [id, group] as const)));
  const groupOf = ({ id }: AirBlock) => holders.get(id);
  const copied = new Set(blocks.map(groupOf));
  const groups = (canvas.groups ?? []).filter((group) => copied.has(group));
  // A chat counts with its own corner here, and only loose blocks with theirs. One shared shift
  // keeps the layout.
  const common = point && offsetTo(point, [...groups, ...blocks.filter((block) => !groupOf(block))]);
  // Without a point each chat drops by its own height and the gap, 500 + 48 = 548, and its blocks
  // with it.
  const offsetIn = (group?: AirGroup): Point =>
    common ?? (group ? { x: 0, y: (group.height ?? DEFAULT_GROUP_H) + GROUP_GAP } : dropBelow(blocks));
  const made = copyBlocks(canvas, { blocks, offsetOf: (block) => offsetIn(groupOf(block)), keepsInputs: true, now });
  // A chat of which only some blocks were chosen gets a copy with just those.
  const copiedGroups = groups.map((group) => ({
    ...withFieldsOf(group, {}, GROUP_SESSION_FIELDS),
    id: newBlockId(),
    x: group.x + offsetIn(group).x,
    y: group.y + offsetIn(group).y,
    blockIds: group.blockIds.flatMap((id) => made.copies.get(id) ?? []),
  }));
  return { ...made, canvas: { ...made.canvas, groups: [...(canvas.groups ?? []), ...copiedGroups] } };
}

export function duplicateFrame(canvas: AirCanvas, frameId: string, now: number): Duplication {
  const frame = canvas.frames?.find(({ id }) => id === frameId);
  const blocks = liveOf(canvas, frame?.blockIds ?? []);
  if (!frame || blocks.length === 0) return { canvas, copies: new Map() };
  // Chat nodes are far taller than the drop that clears a block.
  const chats = (canvas.groups ?? []).filter(({ blockIds }) => blocks.some(({ id }) => blockIds.includes(id)));
  // With no chats this is -Infinity, and the plain drop wins below. A chat at 0 with a height of
  // 500 ends at 500 + 144 = 644, so blocks whose highest top is 0 move at least 644.
  const chatsEnd = Math.max(...chats.map(({ y, height = DEFAULT_GROUP_H }) => y + height + 3 * GROUP_GAP));
  const offset = { x: 0, y: Math.max(dropBelow(blocks).y, chatsEnd - Math.min(...blocks.map(({ y }) => y))) };
  // Edges within the frame are copied, but what feeds it from outside does not feed the copy.
  const made = copyBlocks(canvas, { blocks, offsetOf: () => offset, keepsInputs: false, now });
  const copy = { ...frame, id: newBlockId(), blockIds: [...made.copies.values()], createdAt: now };
  return { ...made, canvas: { ...made.canvas, frames: [...(canvas.frames ?? []), copy] } };
}
