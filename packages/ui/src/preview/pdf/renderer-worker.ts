/*
 * Loads the pdf.js renderer and replaces two browser functions, so that a canvas is drawn before
 * its bitmap is handed over. Reading back a single pixel forces the drawing. The originals are
 * kept first, because the replacements call them.
 */
import 'pdfjs-dist/build/pdf.renderer.min.mjs';

interface Canvas {
  getContext: (kind: '2d') => { getImageData: (x: number, y: number, width: number, height: number) => unknown } | null;
  transferToImageBitmap: () => unknown;
}
const scope = globalThis as unknown as {
  OffscreenCanvas: { new (): Canvas; prototype: Canvas };
  createImageBitmap: (source: unknown, ...rest: unknown[]) => Promise<unknown>;
};
const { createImageBitmap, OffscreenCanvas } = scope;
const { transferToImageBitmap } = OffscreenCanvas.prototype;

/** A browser puts off the drawing until someone looks at it, and that would be the window. */
const drawNow = (canvas: Canvas) => canvas.getContext('2d')?.getImageData(0, 0, 1, 1);

OffscreenCanvas.prototype.transferToImageBitmap = function transferDrawn(this: Canvas) {
  drawNow(this);
  return transferToImageBitmap.call(this);
};
scope.createImageBitmap = (source, ...rest) => {
  // Other sources, such as blobs, have no drawing to force.
  if (source instanceof OffscreenCanvas) drawNow(source);
  return createImageBitmap(source, ...rest);
};
