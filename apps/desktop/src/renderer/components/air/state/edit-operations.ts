/*
 * Holds the edits of a canvas as pure functions: they take a canvas and return the next one,
 * without changing the one they were given. Chats, frames and folders refer to blocks by id, so
 * removing or moving a block means going through these lists too, which the small helpers at the
 * top do for all three. Ids and creation times come from the caller. Several edits that cannot be
 * made, such as a connection that closes a loop, return the very canvas they got.
 */
import {
  abstractName,
  findBlock,
  isLive,
  orderForThread,
  pruneEdges,
  settingsOf,
  wouldCycle,
  type AirBlock,
  type AirBlockSettings,
  type AirCanvas,
  type AirEdge,
  type AirFolder,
  type AirFrame,
  type AirGroup,
} from '@velto/shared/air/spec';
import { compact } from '@velto/shared/utils/compact';

export const NEXT_BLOCK_OFFSET_X = 560;
/**
 * Also the step down from one message of a chat to the next in appendToGroup: after a block at y
 * 460 comes one at 920.
 */
export const DUPLICATE_OFFSET_Y = 460;

export interface Point {
  x: number;
  y: number;
}

/** What makes a record a new one. */
interface Birth {
  id: string;
  createdAt: number;
}

export type GroupSize = Pick<AirGroup, 'width' | 'height'>;

/**
 * The records that list blocks by id, which is all that losing and gaining need to know of them.
 */
type Holder = AirGroup | AirFrame | AirFolder;

/**
 * Records that are not named keep their identity. A list that is absent comes back as an empty
 * one.
 */
const patched = <T extends { id: string }>(records: T[] | undefined, ids: readonly string[], patch: Partial<T>) =>
  (records ?? []).map((record) => (ids.includes(record.id) ? compact({ ...record, ...patch }) : record));

const without = <T extends { id: string }>(records: T[] | undefined, id: string) =>
  (records ?? []).filter((record) => record.id !== id);

/**
 * A holder that had none of the ids is returned as the same object. Comparing lengths is enough to
 * tell, as a filter can only shorten the list.
 */
const losing = <T extends Holder>(holders: T[] | undefined, ids: readonly string[]) =>
  (holders ?? []).map((holder) => {
    const blockIds = holder.blockIds.filter((id) => !ids.includes(id));
    return blockIds.length === holder.blockIds.length ? holder : { ...holder, blockIds };
  });

/**
 * The Set drops ids that are already held and keeps their first place: a, b gaining b, new becomes
 * a, b, new. An unknown holder id changes no holder.
 */
const gaining = <T extends Holder>(holders: T[] | undefined, id: string, ids: readonly string[]) =>
  (holders ?? []).map((holder) =>
    holder.id === id ? { ...holder, blockIds: [...new Set([...holder.blockIds, ...ids])] } : holder,
  );

/**
 * Decides which chats and frames survive a loss of blocks. Folders are not put through it, so they
 * may be empty.
 */
const holdsBlocks = ({ blockIds }: Holder) => blockIds.length > 0;
const namesOf = (holders: Holder[] = []) => holders.map(({ name }) => name ?? '');

/**
 * The settings are spread last and so win over the defaults before them.
 */
export const newBlock = (birth: Birth, { x, y }: Point, settings: AirBlockSettings = {}): AirBlock =>
  compact({ ...birth, x, y, prompt: '', enabled: true, status: 'idle', ...settings });

export const addBlock = (canvas: AirCanvas, block: AirBlock): AirCanvas => ({
  ...canvas,
  blocks: [...canvas.blocks, block],
});

/** A field that the patch names without a value is removed. */
export const updateBlocks = (canvas: AirCanvas, ids: readonly string[], patch: Partial<AirBlock>): AirCanvas => ({
  ...canvas,
  blocks: patched(canvas.blocks, ids, patch),
});

/**
 * A block whose enabled field is absent counts as off and is switched on. An unknown id matches no
 * block, so nothing is patched.
 */
export const toggleBlock = (canvas: AirCanvas, id: string): AirCanvas =>
  updateBlocks(canvas, [id], { enabled: !findBlock(canvas, id)?.enabled });

export function purgeBlock(canvas: AirCanvas, id: string): AirCanvas {
  // Made first, because the edges are pruned against the blocks that remain.
  const blocks = without(canvas.blocks, id);
  return {
    ...canvas,
    blocks,
    edges: pruneEdges({ blocks, edges: canvas.edges }),
    groups: losing(canvas.groups, [id]).filter(holdsBlocks),
    frames: losing(canvas.frames, [id]).filter(holdsBlocks),
    folders: losing(canvas.folders, [id]),
  };
}

/**
 * Direction counts: a to b and b to a are different edges.
 */
const isEdge = (a: AirEdge, b: AirEdge) => a.from === b.from && a.to === b.to;

/**
 * Says nothing about an edge that is already there; connect looks for that itself.
 */
export const canConnect = (canvas: AirCanvas, { from, to }: AirEdge): boolean =>
  Boolean(findBlock(canvas, from) && findBlock(canvas, to)) && !wouldCycle(canvas, from, to);

export function connect(canvas: AirCanvas, edge: AirEdge): AirCanvas {
  if (!canConnect(canvas, edge) || canvas.edges.some((other) => isEdge(other, edge))) return canvas;
  return { ...canvas, edges: [...canvas.edges, edge] };
}

export const disconnect = (canvas: AirCanvas, edge: AirEdge): AirCanvas => ({
  ...canvas,
  edges: canvas.edges.filter((other) => !isEdge(other, edge)),
});

/**
 * Puts the new block to the right of its source, at x 560 for a source at 0, and feeds it from
 * there.
 */
export function appendAfter(canvas: AirCanvas, id: string, birth: Birth): AirCanvas {
  const source = findBlock(canvas, id);
  if (!source) return canvas;
  const place = { x: source.x + NEXT_BLOCK_OFFSET_X, y: source.y };
  // The source's settings carry over except its sources: naming them as undefined overrides the
  // inherited list, and newBlock then drops the field.
  const block = newBlock(birth, place, { ...settingsOf(source), sources: undefined });
  // The block has to be on the canvas before it is connected, since canConnect looks up both ends.
  return connect(addBlock(canvas, block), { from: id, to: block.id });
}

/**
 * The chat takes the position of the first block in connection order, not of the first id given.
 * With b feeding c, the ids c, b give a chat of b, c placed at b.
 */
export function groupBlocks(canvas: AirCanvas, ids: readonly string[], init: Birth & GroupSize): AirCanvas {
  const thread = orderForThread(ids, canvas);
  const [first] = thread;
  if (!first) return canvas;
  const blockIds = thread.map(({ id }) => id);
  const group = compact({ ...init, x: first.x, y: first.y, blockIds });
  // A block is in one chat at a time, so the other chats give theirs up before the new one is
  // added, and those left empty go away.
  return { ...canvas, groups: [...losing(canvas.groups, blockIds).filter(holdsBlocks), group] };
}

interface NextMessage {
  prompt: string;
  settings?: AirBlockSettings;
  files?: readonly string[];
  queued?: boolean;
}

/** The message joins the frames of the one before it, or running a frame would leave it out. */
export function appendToGroup(canvas: AirCanvas, groupId: string, birth: Birth, message: NextMessage): AirCanvas {
  // An unknown chat gives an empty thread, which then ends in the return below.
  const thread = canvas.groups?.find(({ id }) => id === groupId)?.blockIds ?? [];
  // Searched from the end, so that a last block that is gone or not live is passed over and the
  // message follows the one before it.
  const last = thread.map((id) => findBlock(canvas, id)).findLast((block) => block && isLive(block));
  if (!last) return canvas;
  const { prompt, settings = {}, files = [], queued } = message;
  // Built in layers, later ones winning: defaults, the settings of the last block, then those of
  // the message. The message's are compacted first, or a setting it names without a value would
  // wipe out the inherited one. An empty list of sources in the message is a choice and is kept,
  // whereas an empty one on the last block is not passed on.
  const block: AirBlock = compact({
    ...newBlock(birth, { x: last.x, y: last.y + DUPLICATE_OFFSET_Y }),
    ...settingsOf(last),
    ...compact(settingsOf(settings)),
    sources: settings.sources ?? (last.sources?.length ? last.sources : undefined),
    prompt,
    status: queued ? 'queued' : 'idle',
    files: files.length > 0 ? [...files] : undefined,
  });
  const grown = connect(addBlock(canvas, block), { from: last.id, to: block.id });
  const frames = canvas.frames?.map((frame) =>
    frame.blockIds.includes(last.id) ? { ...frame, blockIds: [...frame.blockIds, block.id] } : frame,
  );
  // The chats can be read from the canvas as it came in, because adding and connecting a block
  // leaves them alone.
  return compact({ ...grown, frames, groups: gaining(canvas.groups, groupId, [block.id]) });
}

export const updateGroup = (canvas: AirCanvas, id: string, patch: Partial<AirGroup>): AirCanvas => ({
  ...canvas,
  groups: patched(canvas.groups, [id], patch),
});

/**
 * Its blocks and their connections stay on the canvas.
 */
export const dissolveGroup = (canvas: AirCanvas, id: string): AirCanvas => ({
  ...canvas,
  groups: without(canvas.groups, id),
});

/**
 * Unlike a chat, a frame does not take its blocks from others, so a block can be in several
 * frames.
 */
export function frameBlocks(canvas: AirCanvas, ids: readonly string[], birth: Birth): AirCanvas {
  // Ids without a block are left out here, so a frame is not made for nothing.
  const blockIds = ids.filter((id) => findBlock(canvas, id));
  if (blockIds.length === 0) return canvas;
  const frame = { ...birth, blockIds, name: abstractName(namesOf(canvas.frames)), tone: 'accent' };
  return { ...canvas, frames: [...(canvas.frames ?? []), frame] };
}

export const addToFrame = (canvas: AirCanvas, id: string, ids: readonly string[]): AirCanvas => ({
  ...canvas,
  frames: gaining(canvas.frames, id, ids),
});

export const updateFrame = (canvas: AirCanvas, id: string, patch: Partial<AirFrame>): AirCanvas => ({
  ...canvas,
  frames: patched(canvas.frames, [id], patch),
});

export const removeFrame = (canvas: AirCanvas, id: string): AirCanvas => ({
  ...canvas,
  frames: without(canvas.frames, id),
});

export const createFolder = (canvas: AirCanvas, birth: Birth, name: string, { x, y }: Point): AirCanvas => ({
  ...canvas,
  folders: [...(canvas.folders ?? []), { ...birth, name, x, y, blockIds: [] }],
});

export const unfileBlocks = (canvas: AirCanvas, ids: readonly string[]): AirCanvas => ({
  ...canvas,
  folders: losing(canvas.folders, ids),
});

/** The folder is made if there is none of this id. */
export function fileBlocks(canvas: AirCanvas, ids: readonly string[], folder: Birth, point?: Point): AirCanvas {
  // Returns before a folder could be made, so filing nothing does not leave an empty one behind.
  if (ids.length === 0) return canvas;
  // Matters only for a folder that is yet to be made: the given point, else the spot of the first
  // block, else the origin.
  const place = point ?? findBlock(canvas, ids[0] ?? '') ?? { x: 0, y: 0 };
  const exists = canvas.folders?.some(({ id }) => id === folder.id);
  const { folders = [] } = exists ? canvas : createFolder(canvas, folder, abstractName(namesOf(canvas.folders)), place);
  // The target gets its own record back after the loss, so blocks it already holds keep their
  // order: filing a into a folder of a, b, c leaves a, b, c and not b, c, a. The index fits
  // because losing maps the folders one to one.
  const emptied = losing(folders, ids).map((other, index) => (other.id === folder.id && folders[index]) || other);
  return { ...canvas, folders: gaining(emptied, folder.id, ids) };
}

/**
 * Without a target the blocks end up in no folder; with one that does not exist nothing changes.
 * The emptied folder itself stays.
 */
export function moveFolderContents(canvas: AirCanvas, fromId: string, toId?: string): AirCanvas {
  const folderOf = (wanted?: string) => canvas.folders?.find(({ id }) => id === wanted);
  const ids = folderOf(fromId)?.blockIds ?? [];
  if (toId === undefined) return unfileBlocks(canvas, ids);
  const target = folderOf(toId);
  return target ? fileBlocks(canvas, ids, target) : canvas;
}

export const updateFolder = (canvas: AirCanvas, id: string, patch: Partial<AirFolder>): AirCanvas => ({
  ...canvas,
  folders: patched(canvas.folders, [id], patch),
});

export const removeFolder = (canvas: AirCanvas, id: string): AirCanvas => ({
  ...canvas,
  folders: without(canvas.folders, id),
});

/** Puts blocks, chat nodes and folders where a drag left them, by id. */
export function placeNodes(canvas: AirCanvas, places: ReadonlyMap<string, Point>): AirCanvas {
  // Coordinates are stored as whole numbers, so 10.6 becomes 11. A record that the map does not
  // name is returned as it is.
  const place = <T extends Point & { id: string }>(record: T): T => {
    const point = places.get(record.id);
    return point ? { ...record, x: Math.round(point.x), y: Math.round(point.y) } : record;
  };
  const { blocks, groups, folders } = canvas;
  return compact({ ...canvas, blocks: blocks.map(place), groups: groups?.map(place), folders: folders?.map(place) });
}

/**
 * An empty text removes the field instead of storing an empty string.
 */
export const setInstructions = (canvas: AirCanvas, text: string): AirCanvas =>
  compact({ ...canvas, instructions: text || undefined });
