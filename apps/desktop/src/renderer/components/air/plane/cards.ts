import {
  BLOCK_WIDTH,
  isLive,
  type AirBlock,
  type AirCanvas,
  type AirEdge,
  type AirFolder,
  type AirGroup,
} from '@velto/shared/air/spec';
import { isSameList } from '@velto/shared/utils/same';
import type { AirOutputs } from '../state/canvas-answers.ts';
import type { Point } from '../state/edit-operations.ts';

/** Whether folders are offered. Those that are stored stay as they are either way. */
export const FOLDERS_ENABLED: boolean = false;

export const NEW_CHAT_SIZE = { width: 1080, height: 980 };
/** A block is as high as what it holds. */
export const SMALLEST = { chat: { width: 480, height: 400 }, block: { width: 340, height: 0 } };
export const FOLDER_SIZE = { width: 208, height: 124 };
export const UNMEASURED_BLOCK_HEIGHT = 260;
const DEFAULT_CHAT_SIZE = { width: 560, height: 980 };

export interface Size {
  width: number;
  height: number;
}
export type Box = Point & Size;

/** One thing on the plane: a chat node, a loose block, or a folder. */
export interface Card {
  id: string;
  group?: AirGroup;
  folder?: AirFolder;
  /** Live ones, in the order of the conversation. */
  blocks: readonly AirBlock[];
  outputs: AirOutputs;
}

const isSameCard = (a: Card, b: Card) =>
  a.group === b.group &&
  a.folder === b.folder &&
  isSameList(a.blocks, b.blocks) &&
  a.blocks.every(({ id }) => a.outputs[id] === b.outputs[id]);

interface Place {
  showsFolders?: boolean;
  /** The folder whose inside is shown. */
  folderId?: string;
}

/** A card that hasn't changed stays the same object, so that what happens in one redraws no other. */
export function cardsOf(
  canvas: AirCanvas,
  outputs: AirOutputs,
  known: readonly Card[] = [],
  place: Place = {},
): Card[] {
  const folders = (place.showsFolders && canvas.folders) || [];
  const isHere = ({ id }: AirBlock) => folders.find(({ blockIds }) => blockIds.includes(id))?.id === place.folderId;
  const loose = new Map(canvas.blocks.filter((block) => isLive(block) && isHere(block)).map((b) => [b.id, b]));
  const card = (id: string, blocks: AirBlock[], more?: Partial<Card>): Card => ({
    id,
    blocks,
    outputs: Object.fromEntries(blocks.map((block) => [block.id, outputs[block.id]])),
    ...more,
  });
  const chats = (canvas.groups ?? []).flatMap((group) => {
    const blocks = group.blockIds.flatMap((id) => loose.get(id) ?? []);
    for (const { id } of blocks) loose.delete(id);
    return blocks.length > 0 ? [card(group.id, blocks, { group })] : [];
  });
  const blocks = [...loose.values()].map((block) => card(block.id, [block]));
  const folderCards = place.folderId ? [] : folders.map((folder) => card(folder.id, [], { folder }));
  const knownById = new Map(known.map((old) => [old.id, old]));
  return [...chats, ...blocks, ...folderCards].map((next) => {
    const old = knownById.get(next.id);
    return old && isSameCard(old, next) ? old : next;
  });
}

/** Only a block is as tall as its content. */
export function storedBox({ group, folder, blocks: [block] }: Card, measuredHeight = UNMEASURED_BLOCK_HEIGHT): Box {
  if (folder) return { x: folder.x, y: folder.y, ...FOLDER_SIZE };
  if (group) {
    const { x, y, width = DEFAULT_CHAT_SIZE.width, height = DEFAULT_CHAT_SIZE.height } = group;
    return { x, y, width, height };
  }
  return { x: block?.x ?? 0, y: block?.y ?? 0, width: block?.width ?? BLOCK_WIDTH, height: measuredHeight };
}

export const cardsByBlock = (cards: readonly Card[]): Map<string, Card> =>
  new Map(cards.flatMap((card) => card.blocks.map(({ id }) => [id, card] as const)));

export const blockIdsOf = (cards: readonly Card[]): string[] =>
  cards.flatMap(({ blocks }) => blocks.map(({ id }) => id));

/** With what their chats, frames and folders have in the bin: these move only whole, and would stay behind for it. */
export function withBinned(canvas: AirCanvas, ids: readonly string[]): string[] {
  const { blocks, groups = [], frames = [], folders = [] } = canvas;
  const staying = new Set(blocks.filter((block) => isLive(block) && !ids.includes(block.id)).map(({ id }) => id));
  const leaving = [...groups, ...frames, ...folders].filter(
    ({ blockIds }) => blockIds.some((id) => ids.includes(id)) && !blockIds.some((id) => staying.has(id)),
  );
  return [...new Set([...ids, ...leaving.flatMap(({ blockIds }) => blockIds)])];
}

export const isStarred = (blocks: readonly AirBlock[]): boolean =>
  blocks.length > 0 && blocks.every(({ starred }) => starred);

export interface Link {
  edge: AirEdge;
  /** Card ids. */
  source: string;
  target: string;
  muted: boolean;
}

/** The connections between cards; those inside a chat are its thread, and are not drawn. */
export function linksOf(edges: readonly AirEdge[], cards: readonly Card[]): Link[] {
  const holders = cardsByBlock(cards);
  const muted = new Set(cards.flatMap(({ blocks }) => blocks.filter(({ enabled }) => !enabled).map(({ id }) => id)));
  return edges.flatMap((edge) => {
    const source = holders.get(edge.from)?.id;
    const target = holders.get(edge.to)?.id;
    if (!source || !target || source === target) return [];
    return [{ edge, source, target, muted: muted.has(edge.from) || muted.has(edge.to) }];
  });
}
