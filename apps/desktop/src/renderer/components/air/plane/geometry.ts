import type { Point } from '../state/edit-operations.ts';
import type { Box, Size } from './cards.ts';

export const MIN_ZOOM = 0.05;
export const MAX_ZOOM = 2;
/** A chat is drawn larger than life, so that it can be read beside others. At this zoom its text has its own size. */
export const CHAT_ZOOM = 0.75;
/** Room for the drawer of one chat and the stickers of the next. */
export const CARD_GAP = 260;

/** What the bar at the top and the toolbar cover. */
export const INSETS = { top: 60, bottom: 64, side: 10 };

export type Viewport = Point & { zoom: number };

export const freeArea = ({ width, height }: Size): Box => ({
  x: INSETS.side,
  y: INSETS.top,
  width: width - 2 * INSETS.side,
  height: height - INSETS.top - INSETS.bottom,
});

export const centreOf = ({ x, y, width, height }: Box): Point => ({ x: x + width / 2, y: y + height / 2 });

export const holds = (box: Box, { x, y }: Point): boolean =>
  x >= box.x && x <= box.x + box.width && y >= box.y && y <= box.y + box.height;

export const grown = ({ x, y, width, height }: Box, by: number): Box => ({
  x: x - by,
  y: y - by,
  width: width + 2 * by,
  height: height + 2 * by,
});

const overlaps = (a: Box, b: Box) =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;

export function boundsOf(boxes: readonly Box[]): Box | undefined {
  if (boxes.length === 0) return undefined;
  const x = Math.min(...boxes.map((box) => box.x));
  const y = Math.min(...boxes.map((box) => box.y));
  const right = Math.max(...boxes.map((box) => box.x + box.width));
  const bottom = Math.max(...boxes.map((box) => box.y + box.height));
  return { x, y, width: right - x, height: bottom - y };
}

/** On whole pixels, or text is blurred. */
export function centredOn(box: Box, screen: Size, zoom: number): Viewport {
  const middle = centreOf(freeArea(screen));
  const left = Math.round(middle.x - (box.width * zoom) / 2);
  const top = Math.round(middle.y - (box.height * zoom) / 2);
  return { x: left - box.x * zoom, y: top - box.y * zoom, zoom };
}

export function fitting(box: Box, screen: Size, maxZoom = 1): Viewport {
  const { width, height } = freeArea(screen);
  return centredOn(box, screen, Math.max(MIN_ZOOM, Math.min(maxZoom, width / box.width, height / box.height)));
}

export function isInView(box: Box, screen: Size, { x, y, zoom }: Viewport): boolean {
  const area = grown(freeArea(screen), 1);
  const corner = { x: box.x * zoom + x, y: box.y * zoom + y };
  return holds(area, corner) && holds(area, { x: corner.x + box.width * zoom, y: corner.y + box.height * zoom });
}

export const isOnScreen = ({ x, y, width, height }: Box, screen: Size, { zoom, ...origin }: Viewport): boolean =>
  overlaps(
    { x: x * zoom + origin.x, y: y * zoom + origin.y, width: width * zoom, height: height * zoom },
    freeArea(screen),
  );

/** A zoomed chat that the window can't hold is drawn as large as the window, rather than with smaller text. */
export function zoomedBox(box: Box, screen: Size): Box {
  const { width, height } = freeArea(screen);
  return { ...box, width: Math.min(box.width, width / CHAT_ZOOM), height: Math.min(box.height, height / CHAT_ZOOM) };
}

/** The first place from here on, to the right or downwards, where a card covers no other. */
export function clearPlace(wanted: Box, taken: readonly Box[], axis: 'x' | 'y' = 'x'): Point {
  const place = { ...wanted };
  for (const box of taken.toSorted((a, b) => a[axis] - b[axis])) {
    if (!overlaps(grown(place, CARD_GAP / 4), box)) continue;
    if (axis === 'x') place.x = box.x + box.width + CARD_GAP;
    else place.y = box.y + box.height + CARD_GAP / 2;
  }
  return { x: Math.round(place.x), y: Math.round(place.y) };
}
