const SMALLEST_SCALE = 0.02;

/** The length on the plane that is `pixels` long on screen, but never more than a fourteenth of its node. */
export const screenSize = (pixels: number, scale: number, nodeWidth: number): number =>
  Math.min(nodeWidth / 14, pixels / Math.max(scale, SMALLEST_SCALE));
