import type { Target } from './browser.ts';

/**
 * For a frame that round corners clip, the browser asks the page what lies under the pointer, and forgets the zoom in
 * that question: such a frame would get neither clicks nor the wheel.
 */
const SQUARE_FRAMES = ':has(iframe) { border-radius: 0 !important; }';

const styleExpression = (rules: string) => `{
  const key = Symbol.for('zoom-style');
  if (!document[key]) document.adoptedStyleSheets.push((document[key] = new CSSStyleSheet()));
  document[key].replaceSync(${JSON.stringify(rules)});
}`;

/**
 * The page gets a smaller window, drawn larger; without a size of its own that one follows the real window.
 * CSS `zoom` would leave media queries, viewport units and the pointer's place unzoomed, and the browser's own zoom
 * is not ours to set.
 */
export function zoomTarget(target: Target, factor: number): void {
  const scale = Math.round(factor * 100) / 100;
  const metrics = { width: 0, height: 0, deviceScaleFactor: 0, mobile: false, dontSetVisibleSize: true, scale };
  const zooming =
    scale === 1
      ? target.send('Emulation.clearDeviceMetricsOverride')
      : target.send('Emulation.setDeviceMetricsOverride', metrics);
  zooming.catch(() => {});
  // Two fingers on a touchpad have a zoom of their own, which the key for the whole size undoes, too.
  if (scale === 1) target.send('Emulation.setPageScaleFactor', { pageScaleFactor: 1 }).catch(() => {});
  target.send('Runtime.evaluate', { expression: styleExpression(scale === 1 ? '' : SQUARE_FRAMES) }).catch(() => {});
}
