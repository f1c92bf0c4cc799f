import type { Target } from './browser.ts';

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
}
