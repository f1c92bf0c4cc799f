import { useStore } from 'jotai';
import { useEffect } from 'react';
import { airOpenAtom } from '../../atoms/air.ts';
import { closePanelAtom, focusedPanelIdAtom, panelStackAtom } from '../../atoms/panel-stack.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';
import { closeTopOverlay } from '../../lib/focus/overlays.ts';

/** Told to everything that still has something to save. */
export const BEFORE_CLOSE = 'velto:before-close';

/**
 * Answers the main process when a window is to close. The shortcut closes what lies on top first: a dialog, then
 * the panel in front, and the window when nothing else is left. The window's own button means the window.
 */
export function useWindowCloseHandler(): void {
  const store = useStore();
  useEffect(
    () =>
      desktopApi().onCloseRequested(({ source }) => {
        const panelId = store.get(focusedPanelIdAtom) ?? store.get(panelStackAtom).at(-1)?.id;
        const closeLayer = (): boolean => {
          if (closeTopOverlay()) return true;
          // The panels under the canvas can't be seen to close.
          if (store.get(airOpenAtom)) return false;
          if (panelId) store.set(closePanelAtom, panelId);
          return panelId !== undefined;
        };
        if (source !== 'window-button' && closeLayer()) return void desktopApi().cancelCloseWindow().catch(reportError);
        window.dispatchEvent(new Event(BEFORE_CLOSE));
        return void desktopApi().confirmCloseWindow().catch(reportError);
      }),
    [store],
  );
}
