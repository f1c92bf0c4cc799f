import { FrameApart } from './frame-apart.ts';
import { countShapes, isStill } from './svg-cost.ts';

const SVG = 'data:image/svg+xml;base64,';
/** A larger number would fill the machine's memory before the time for it is over. */
const MOST_SHAPES = 500_000;
/** A photo or a screenshot, but no poster: a window shows nothing else until all of a picture is unpacked. */
export const MOST_PIXELS = 30_000_000;

/** Without `image.decode()`: it waits for the next frame, and a minimised window has none. */
const SCRIPT = `
async function answer({ address, isSvg, mayStay, longestEdge, quickMs }) {
  const image = Object.assign(new Image(), { src: address });
  await new Promise((resolve, reject) => Object.assign(image, { onload: resolve, onerror: reject }));
  const [width, height] = [image.naturalWidth || 300, image.naturalHeight || 150];
  if (!isSvg && width * height > ${MOST_PIXELS}) return;
  const scale = longestEdge / Math.max(width, height);
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width: Math.ceil(width * scale), height: Math.ceil(height * scale) });
  // Drawn by this very process: the one for graphics is shared with the window.
  const context = canvas.getContext('2d', { willReadFrequently: true });
  const start = performance.now();
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  context.getImageData(0, 0, 1, 1);
  return mayStay && performance.now() - start < quickMs ? address : canvas.toDataURL();
}`;

const frame = new FrameApart({ script: SCRIPT, policy: '; img-src data:', patienceMs: 15_000 });

interface DrawOptions {
  /** Of the picture, so that it is sharp where it is shown. */
  longestEdge?: number;
  /** Drawn by a single processor, as the window would draw it with several. With 0 the answer is always a picture. */
  quickMs?: number;
  /** For a drawing whose movements are known to be harmless. */
  mayMove?: boolean;
}

export function svgToDataUrl(svg: string): string {
  const bytes = Array.from(new TextEncoder().encode(svg), (byte) => String.fromCharCode(byte));
  return SVG + btoa(bytes.join(''));
}

function decode(base64: string): string {
  const bytes = Uint8Array.from(atob(base64), (character) => character.codePointAt(0)!);
  return new TextDecoder().decode(bytes);
}

/**
 * Tries an image out where it holds up nobody: a few lines of a drawing can be millions of dashes. Answers the same
 * address for a drawing that is quick, one of a picture of it if it is slow, and nothing if it takes too long. One that
 * is not still is always a picture: what was quick to draw at first can stop the window a second later.
 */
export async function drawApart(
  address: string,
  { longestEdge = 2000, quickMs = 500, mayMove = false }: DrawOptions = {},
): Promise<string | undefined> {
  const isSvg = address.startsWith(SVG);
  const svg = isSvg ? decode(address.slice(SVG.length)) : '';
  // In another encoding nobody has looked at what would be drawn.
  if (svg.includes('\0') || countShapes(svg) > MOST_SHAPES) return undefined;
  const question = { address, isSvg, mayStay: isSvg && (mayMove || isStill(svg)), longestEdge, quickMs };
  const shown = await frame.ask(question, { key: address });
  return typeof shown === 'string' ? shown : undefined;
}
