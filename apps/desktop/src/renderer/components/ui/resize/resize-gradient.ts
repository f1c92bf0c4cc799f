import type { CSSProperties } from 'react';

export const RESIZE_GRADIENT_EDGE_BUFFER_PX = 64;

const FADE = 'opacity 150ms ease-out';
/** The old background stays until it has faded. */
const HIDDEN: CSSProperties = { opacity: 0, transition: `${FADE}, background-image 0s 150ms allow-discrete` };
/** Pixels from the centre, and the strength there in percent. */
const STOPS = [
  [-56, 10],
  [-20, 18],
  [0, 36],
  [20, 18],
  [56, 10],
] as const;

const tint = (percent: number) => `color-mix(in oklch, var(--foreground) ${percent}%, transparent)`;
const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));

/** The glow of an upright handle. Its centre keeps away from the ends, so that it fades out at both. */
export function getResizeGradientStyle(mouseY?: number, handleHeight = 0): CSSProperties {
  if (mouseY === undefined || handleHeight <= 0) return HIDDEN;
  const buffer = Math.min(RESIZE_GRADIENT_EDGE_BUFFER_PX, Math.floor(handleHeight / 2));
  const centre = clamp(mouseY, buffer, handleHeight - buffer);
  const stops = STOPS.map(([offset, percent]) => `${tint(percent)} ${clamp(centre + offset, 0, handleHeight)}px`);
  const background = `linear-gradient(to bottom, transparent 0px, ${stops.join(', ')}, transparent ${handleHeight}px)`;
  return { opacity: 1, transition: FADE, background };
}

export function getHorizontalResizeGradientStyle(mouseX?: number): CSSProperties {
  if (mouseX === undefined) return HIDDEN;
  const background = `radial-gradient(circle 66vw at ${mouseX}px 50%, ${tint(25)}, ${tint(12)} 30%, transparent 70%)`;
  return { opacity: 1, transition: FADE, background };
}
