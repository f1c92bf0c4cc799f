/*
 * Binds each window shortcut to its action on a page. Zooming works on the page alone, while
 * reloading goes through the window manager passed in, so that the page can be asked first.
 * Reloading and the developer tools do nothing outside debug mode.
 */
import { isDebugMode } from '../logger/debug-mode.ts';
import { windowLog } from '../logger/index.ts';
import type { Page, Shortcut } from '../shell/types.ts';

const ZOOM_STEP = 0.1;
const SMALLEST_ZOOM = 0.5;
const LARGEST_ZOOM = 3;

/**
 * Called without a value, zoom reads the factor. From 2.95 a step would give 3.05, which is cut to
 * 3.
 */
export const zoomIn = (page: Page): number => page.zoom(Math.min(page.zoom() + ZOOM_STEP, LARGEST_ZOOM));
export const zoomOut = (page: Page): number => page.zoom(Math.max(page.zoom() - ZOOM_STEP, SMALLEST_ZOOM));
export const resetZoom = (page: Page): number => page.zoom(1);

interface Windows {
  reload(page: Page, options: { ignoreCache: boolean }): Promise<void>;
}

function reload(page: Page, windows: Windows, ignoreCache: boolean): void {
  if (isDebugMode) windows.reload(page, { ignoreCache }).catch((error) => windowLog.warn('Failed to reload:', error));
}

/** What the keys do that belong to a window rather than to its page. */
export const SHORTCUTS: Readonly<Record<Shortcut, (page: Page, windows: Windows) => void>> = {
  'zoom-in': zoomIn,
  'zoom-out': zoomOut,
  'zoom-reset': resetZoom,
  reload: (page, windows) => reload(page, windows, false),
  'force-reload': (page, windows) => reload(page, windows, true),
  'dev-tools': (page) => {
    if (isDebugMode) page.toggleDevTools();
  },
};
