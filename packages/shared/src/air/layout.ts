import { BLOCK_WIDTH, isLive } from './canvas.ts';
import type { AirCanvas } from './types.ts';

export const CLEARANCE_X = 560;
export const COLUMN_X = 520;
export const STEP_X = 520;
/** The room of a card with a long question and answer, which grow no higher. */
export const ROW_Y = 680;

const CHAT_HEIGHT = 560;

/** What lies on the plane: chat nodes, and the live blocks outside them. */
function cardsOf({ blocks, groups = [] }: AirCanvas) {
  const live = blocks.filter(isLive);
  const grouped = new Set(groups.flatMap(({ blockIds }) => blockIds));
  const chats = groups.filter(({ blockIds }) => live.some(({ id }) => blockIds.includes(id)));
  return [
    ...chats.map(({ x, y, width = BLOCK_WIDTH, height = CHAT_HEIGHT }) => ({ x, y, width, height })),
    ...live
      .filter(({ id }) => !grouped.has(id))
      .map(({ x, y, width = BLOCK_WIDTH }) => ({ x, y, width, height: ROW_Y })),
  ];
}

/** Where a card of the usual width stands that ends as far right as anything does. */
export function rightEdge(canvas: AirCanvas): number {
  const cards = cardsOf(canvas);
  return cards.length > 0 ? Math.max(...cards.map(({ x, width }) => x + width - BLOCK_WIDTH)) : 0;
}

export function topEdge(canvas: AirCanvas): number {
  const cards = cardsOf(canvas);
  return cards.length > 0 ? Math.min(...cards.map(({ y }) => y)) : 0;
}

/** The first place at or below `y` where a new card covers nothing. */
export function clearRow(canvas: AirCanvas, x: number, y: number): number {
  const column = cardsOf(canvas).filter((card) => x < card.x + card.width && card.x < x + BLOCK_WIDTH);
  let top = y;
  for (const card of column.toSorted((a, b) => a.y - b.y)) {
    if (top < card.y + card.height && card.y < top + ROW_Y) top = card.y + card.height;
  }
  return top;
}
