/*
 * Moves chosen blocks, or all that a canvas holds, to another canvas together with their answers,
 * histories and files. The slow part, copying files, comes first and changes neither canvas
 * record. Then both canvases are loaded afresh and saved in one synchronous step, so edits made
 * during the copying are kept. The target gets its arrivals before the source gives anything up,
 * and the move settles once the writes of both have.
 */
import { writeAsset } from '../../projects/assets.ts';
import { GROUP_SESSION_FIELDS, withFieldsOf } from '../canvas.ts';
import { compact } from '../../utils/compact.ts';
import { applyCanvasChanges, canvasChanges } from '../changes.ts';
import { rightEdge } from '../layout.ts';
import type { AirBlock, AirCanvas, AirGroup, CanvasAssetInfo } from '../types.ts';
import {
  deleteBlockOutput,
  readBlockHistory,
  readBlockOutput,
  writeBlockHistory,
  writeBlockOutput,
} from './answers.ts';
import { freeAssetPath, listCanvasAssets } from './assets.ts';
import { canvasExists, loadCanvas, saveCanvas } from './canvases.ts';
import { canvasWritten, filesOf } from './paths.ts';

/**
 * Added to the rightmost position in the target: with a single block at x 100, the leftmost
 * arrival lands at 820.
 */
export const MOVE_CLEARANCE_X = 720;

/** Without ids, everything moves. */
type BlockIds = readonly string[] | undefined;

/** Called before the files are copied and again after, since that takes a while; it throws to call the move off. */
type Check = () => void;

/**
 * The result follows the canvas's order, not that of the ids, and ids that the canvas lacks are
 * passed over. An empty list moves nothing; only undefined moves everything.
 */
const movingOf = ({ blocks }: AirCanvas, blockIds: BlockIds) =>
  blocks.filter(({ id }) => blockIds?.includes(id) ?? true);

async function move(root: string, fromId: string, toId: string, blockIds: BlockIds, check?: Check): Promise<number> {
  if (fromId === toId) throw new Error('Air: a canvas cannot be moved into itself.');
  const requirePossible = () => {
    if (!canvasExists(root, toId)) throw new Error(`Air: there is no canvas ${toId}.`);
    check?.();
  };
  requirePossible();
  // This first look only decides which files to copy; `moveRecords` picks the blocks again from
  // the canvas as it is by then.
  const moving = movingOf(loadCanvas(root, fromId), blockIds);
  const isAttached = ({ absolutePath }: CanvasAssetInfo) => moving.some(({ files }) => files?.includes(absolutePath));
  // A whole move takes along assets that no block refers to; a move of chosen blocks takes only
  // those attached to them.
  const assets = listCanvasAssets(root, fromId).filter((asset) => !blockIds || isAttached(asset));
  const newPaths = await copyAssets(root, toId, assets);
  // The target may have been deleted, or the caller's condition may have changed, while the files
  // were copied.
  requirePossible();
  const count = moveRecords(root, fromId, toId, blockIds, newPaths);
  // The saves go through each canvas's file queue, so a write that fails on the disk shows up here
  // as a rejection.
  await Promise.all([toId, fromId].map((id) => canvasWritten(root, id)));
  return count;
}

/**
 * One step without a pause. The source is changed last, here and on the disk, so a failure on the way loses nothing.
 */
function moveRecords(root: string, fromId: string, toId: string, blockIds: BlockIds, newPaths: Map<string, string>) {
  const now = Date.now();
  const source = loadCanvas(root, fromId, now);
  const target = loadCanvas(root, toId, now);
  const moving = movingOf(source, blockIds);
  // The blocks may have gone while the files were copied; then neither canvas is written.
  if (moving.length === 0) return 0;

  // Answers go over before the target is saved, so an answer that can't be written stops the move
  // before either canvas changes.
  for (const { id } of moving) copyAnswers(root, fromId, toId, id);
  // A path without a copy is kept as it is, such as that of a file attached after the copying
  // began.
  const arriving = moving.map((block) => compact({ ...block, files: block.files?.map((f) => newPaths.get(f) ?? f) }));
  const { blocks } = saveCanvas(root, toId, { ...withArrivals(target, source, arriving), updatedAt: now });
  // Checked against what `saveCanvas` returned, before the first change to the source.
  if (!moving.every(({ id }) => blocks.some((block) => block.id === id))) {
    throw new Error('Air: the move did not complete — nothing was removed.');
  }
  // The source's queue waits for the target's writes, so the disk never sees the blocks removed
  // before they have arrived.
  filesOf(root, fromId).holdUntil(canvasWritten(root, toId));
  const staying = { ...source, blocks: source.blocks.filter((block) => !moving.includes(block)) };
  // `staying` still has groups that name the moved blocks; applying the difference takes those ids
  // out of them.
  const left = applyCanvasChanges(source, canvasChanges(source, staying));
  // A whole move clears the holders too, including empty ones, which `withArrivals` doesn't carry
  // over. Otherwise only the groups are replaced, and frames and folders stay as in `left`.
  const holders = blockIds ? { groups: stayingChats(source, left) } : { groups: [], frames: [], folders: [] };
  saveCanvas(root, fromId, { ...left, ...holders, updatedAt: now });
  for (const { id } of moving) deleteBlockOutput(root, fromId, id);
  return moving.length;
}

/** A chat that has lost messages no longer is what its session remembers. */
function stayingChats(before: AirCanvas, after: AirCanvas): AirGroup[] | undefined {
  // Comparing lengths is enough, since this step only takes ids out: a chat that went from three
  // blocks to one loses its session fields, while one that kept its count is returned unchanged.
  const lengths = new Map(before.groups?.map(({ id, blockIds }) => [id, blockIds.length]));
  return after.groups?.map((group) =>
    group.blockIds.length === lengths.get(group.id) ? group : withFieldsOf(group, {}, GROUP_SESSION_FIELDS),
  );
}

/** From each old path to its copy's. */
async function copyAssets(root: string, toId: string, assets: CanvasAssetInfo[]): Promise<Map<string, string>> {
  const copies = new Map<string, string>();
  for (const asset of assets) {
    const copy = freeAssetPath(root, toId, asset);
    await writeAsset(copy, { filename: asset.filename, sourcePath: asset.absolutePath });
    // Recorded once the copy is written; a copy that fails rejects the move while both canvas
    // records are still as they were.
    copies.set(asset.absolutePath, copy);
  }
  return copies;
}

function copyAnswers(root: string, fromId: string, toId: string, blockId: string): void {
  const output = readBlockOutput(root, fromId, blockId);
  const history = readBlockHistory(root, fromId, blockId);
  try {
    if (output) writeBlockOutput(root, toId, output);
    if (history.length > 0) writeBlockHistory(root, toId, blockId, history);
  } catch (cause) {
    throw new Error(`Air: could not move the answer for ${blockId} — nothing was removed.`, { cause });
  }
}

const xOf = ({ x }: { x: number }) => x;

function withArrivals(target: AirCanvas, source: AirCanvas, blocks: AirBlock[]): AirCanvas {
  const ids = new Set(blocks.map(({ id }) => id));
  // The length check matters because `every` is true for an empty list, and an empty holder would
  // otherwise count as moving. A frame around "a" and "b" goes along when both move; a chat of
  // "a", "b" and "c" doesn't.
  const movesWhole = ({ blockIds }: { blockIds: string[] }) =>
    blockIds.length > 0 && blockIds.every((id) => ids.has(id));
  const groups = source.groups?.filter(movesWhole) ?? [];
  // A chat is wider than the clearance.
  const there = [...[...target.blocks, ...(target.groups ?? [])].map(xOf), rightEdge(target)];
  // One shift serves all arrivals, so their layout among themselves is kept. From a target block
  // at 100 and a leftmost arrival at 0, it is 100 - 0 + 720 = 820. A target without blocks leaves
  // positions alone.
  const shift =
    target.blocks.length > 0 ? Math.max(...there) - Math.min(...[...blocks, ...groups].map(xOf)) + MOVE_CLEARANCE_X : 0;
  const shifted = <T extends { x: number }>(record: T): T => ({ ...record, x: record.x + shift });
  const arrivals: AirCanvas = {
    ...target,
    blocks: blocks.map(shifted),
    edges: source.edges.filter(({ from, to }) => ids.has(from) && ids.has(to)),
    groups: groups.map(shifted),
    frames: source.frames?.filter(movesWhole),
    folders: source.folders?.filter(movesWhole).map(shifted),
  };
  // Compared with an emptied copy of the target, the arrivals are pure additions; applied to the
  // real target, they leave what it already holds in place.
  const nothing = { ...target, blocks: [], edges: [], groups: [], frames: [], folders: [] };
  return applyCanvasChanges(target, canvasChanges(nothing, arrivals));
}

/** Both functions answer how many blocks moved. */
export const moveCanvasContents = (root: string, fromId: string, toId: string, check?: Check) =>
  move(root, fromId, toId, undefined, check);
export const moveBlocksToCanvas = (root: string, fromId: string, toId: string, blockIds: string[], check?: Check) =>
  move(root, fromId, toId, blockIds, check);
