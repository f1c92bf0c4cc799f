import { FrameApart } from './frame-apart.ts';

/** Drawn by a single processor, as the window would draw it with several. */
const QUICK_MS = 500;
/** Sharp on a large screen. */
const LONGEST_EDGE = 2000;

const SCRIPT = `
async function answer({ address, isStill }) {
  const image = Object.assign(new Image(), { src: address });
  await image.decode();
  const [width, height] = [image.naturalWidth || 300, image.naturalHeight || 150];
  const scale = ${LONGEST_EDGE} / Math.max(width, height);
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width: Math.ceil(width * scale), height: Math.ceil(height * scale) });
  // Drawn by this very process: the one for graphics is shared with the window.
  const context = canvas.getContext('2d', { willReadFrequently: true });
  const start = performance.now();
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  context.getImageData(0, 0, 1, 1);
  return isStill && performance.now() - start < ${QUICK_MS} ? address : canvas.toDataURL();
}`;

const frame = new FrameApart({ script: SCRIPT, policy: '; img-src data:', patienceMs: 15_000 });

/**
 * Tries a drawing out where it holds up nobody: a few lines of it can be millions of dashes. Answers the same address if
 * it is quick to draw, one of a picture of it if it is slow, and nothing if it takes too long. One that is not still is
 * always a picture: what was quick to draw at first can stop the window a second later.
 */
export async function drawApart(address: string, isStill: boolean): Promise<string | undefined> {
  const shown = await frame.ask({ address, isStill }, { key: address });
  return typeof shown === 'string' ? shown : undefined;
}
