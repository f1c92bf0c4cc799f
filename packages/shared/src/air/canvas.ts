/*
 * Supplies the basic operations on an `AirCanvas`: making an empty one, ids and names for new
 * things, tests of a block's state, lookups, the merge of run results into a block, and a count of
 * nodes. No function keeps state or changes the canvas or block it is given.
 */
import { compact } from '../utils/compact.ts';
import type { AirBlock, AirBlockStatus, AirCanvas, AirGroup, AirWaitStatus } from './types.ts';

const CANVAS_VERSION = 1;
export const BLOCK_WIDTH = 420;

/**
 * `withRunFields` takes these over from a pushed block, and an editor's canvas changes leave them
 * out, except for `ranAt`.
 */
export const RUN_FIELDS = [
  'status',
  'sessionId',
  'startedAt',
  'ranAt',
  'usage',
  'made',
  'usedSources',
  'error',
  'said',
] as const;
export const GROUP_SESSION_FIELDS = [
  'sessionId',
  'sessionModel',
  'sessionPermissionMode',
  'sessionLlmConnection',
] as const;

export function emptyCanvas(now: number): AirCanvas {
  return { version: CANVAS_VERSION, id: '', blocks: [], edges: [], updatedAt: now };
}

/** Not `randomUUID`, which a page served over plain HTTP lacks. */
export function newBlockId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(8));
  // The padding keeps the length at 16 digits: a byte of 10 becomes "0a", not "a".
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

const MOODS = 'Amber Bright Calm Clear Early Gentle Golden Misty Open Quiet Silver Swift'.split(' ');
const PLACES = 'Brook Cove Delta Dune Field Grove Harbour Isle Meadow Orbit Ridge Summit'.split(' ');
const NAMES = MOODS.flatMap((mood) => PLACES.map((place) => `${mood} ${place}`));

export function abstractName(taken: Iterable<string> = []): string {
  const used = new Set(taken);
  // Round 1 offers the 144 plain names, round 2 the same with " 2" behind them, and so on. When
  // all names of a round are taken, `free` is empty, the pick is undefined and the next round
  // starts; `taken` is finite, so some round has a free name.
  for (let round = 1; ; round++) {
    const free = NAMES.map((name) => (round === 1 ? name : `${name} ${round}`)).filter((name) => !used.has(name));
    const name = free[Math.floor(Math.random() * free.length)];
    if (name) return name;
  }
}

export const isLive = (block: AirBlock): boolean => block.deletedAt === undefined;
export const isWaiting = (status: AirBlockStatus): status is AirWaitStatus =>
  status === 'awaiting-auth' || status === 'awaiting-answer';
export const isBusy = (status: AirBlockStatus): boolean =>
  status === 'queued' || status === 'running' || isWaiting(status);

export const findBlock = (canvas: AirCanvas, blockId: string): AirBlock | undefined =>
  canvas.blocks.find(({ id }) => id === blockId);
export const canvasIndex = (canvas: AirCanvas, blockId: string): number =>
  canvas.blocks.findIndex(({ id }) => id === blockId);
export const chatNodeOf = (canvas: AirCanvas, blockId: string): AirGroup | undefined =>
  canvas.groups?.find(({ blockIds }) => blockIds.includes(blockId));

/** The record with these fields as the source has them; one that the source lacks is removed. */
export function withFieldsOf<T extends object>(record: T, source: Partial<T>, fields: readonly (keyof T)[]): T {
  return compact({ ...record, ...Object.fromEntries(fields.map((field) => [field, source[field]])) });
}

/** What a window takes from a pushed block: the state of its run, and with a new answer its artefact and code. */
export function withRunFields(block: AirBlock, pushed: AirBlock): AirBlock {
  // A finished block with the `ranAt` we already have brings no new answer, so the artefact and
  // code held here stay.
  const hasNewAnswer = pushed.status === 'done' && pushed.ranAt !== block.ranAt;
  return withFieldsOf(block, pushed, hasNewAnswer ? [...RUN_FIELDS, 'artefact', 'code'] : RUN_FIELDS);
}

export function countCanvasNodes(canvas: Pick<AirCanvas, 'blocks' | 'groups'> | undefined): number {
  if (!canvas) return 0;
  const live = new Set(canvas.blocks.filter(isLive).map(({ id }) => id));
  const groups = canvas.groups ?? [];
  const grouped = new Set(groups.flatMap(({ blockIds }) => blockIds));
  // A chat node counts once however many live blocks it holds, and also when it has no blocks at
  // all, but not when all its blocks are deleted. With a and b live, c deleted and groups [a, c]
  // and [c], the result is 2: the first group and b.
  const chats = groups.filter(({ blockIds }) => blockIds.length === 0 || blockIds.some((id) => live.has(id)));
  return chats.length + [...live].filter((id) => !grouped.has(id)).length;
}
