import * as storage from '../../../lib/storage.ts';

export interface FinderGeometry {
  x: number;
  y: number;
  w: number;
  h: number;
}

export const MIN_WIDTH = 260;
export const MIN_HEIGHT = 200;
/** Below the bar, whose pills would cover the header. */
export const MIN_TOP = 52;

export function readGeometry(storageKey: string | undefined, proposed: FinderGeometry): FinderGeometry {
  if (!storageKey) return proposed;
  const { x, y, w, h } =
    storage.get<Partial<FinderGeometry> | null>(storage.KEYS.airFinderSize, null, storageKey) ?? {};
  return {
    ...proposed,
    ...(typeof x === 'number' && typeof y === 'number' && { x, y }),
    ...(typeof w === 'number' && { w }),
    ...(typeof h === 'number' && { h }),
  };
}

/** Left to the browser, so that a panel from a large window is inside a small one, also while that is resized. */
export function placeInsideWindow({ x, y, w, h }: FinderGeometry, fit?: boolean) {
  const top = `clamp(${MIN_TOP}px, ${y}px, 100vh - ${MIN_HEIGHT}px)`;
  return {
    '--left': `clamp(0px, ${x}px, 100vw - ${w}px)`,
    '--top': top,
    '--width': `min(${w}px, 100vw)`,
    '--height': fit ? 'auto' : `${h}px`,
    '--max-height': `min(88vh, 100vh - ${top})`,
  };
}
