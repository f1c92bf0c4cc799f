import type { WindowCloseRequest } from '@velto/shared/protocol/host';
import { useStore } from 'jotai';
import { useEffect } from 'react';
import { airOpenAtom } from '../../atoms/air.ts';
import { closePanelAtom, focusedPanelIdAtom, panelStackAtom } from '../../atoms/panel-stack.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';
import { closeTopOverlay } from '../../lib/focus/overlays.ts';
import { mayLeavePage } from '../ui/leave-page.ts';
import { beforeClose, saveBeforeClose } from '../../lib/before-close.ts';

async function answer(source: WindowCloseRequest['source']): Promise<void> {
  if (source === 'leave-wish') {
    // The user may think for longer than the main process waits for a page.
    const mayGo = await mayLeavePage(() => desktopApi().cancelCloseWindow());
    return desktopApi().answerLeaving(mayGo);
  }
  // Agreed to already, or the system's own at log-out, which waits for nobody.
  if (source === 'quit') await saveBeforeClose();
  else {
    // A page that says nothing for long loses its window, also while it is still storing a large file.
    await desktopApi().cancelCloseWindow();
    if (!(await mayLeavePage())) return;
  }
  await desktopApi().confirmCloseWindow();
}

/**
 * Answers the main process when a window is to close. The shortcut closes what lies on top first: a dialog, then
 * the panel in front, and the window when nothing else is left. The window's own button means the window.
 */
export function useWindowCloseHandler(): void {
  const store = useStore();
  // The application may end with its last window, and with it what a full drive has refused. A named server goes on.
  useEffect(() => beforeClose(() => desktopApi().isThinClient() || desktopApi().saveAllSessions()), []);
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
        const meansWindow = source !== 'keyboard-shortcut' && source !== 'unknown';
        if (!meansWindow && closeLayer()) return void desktopApi().cancelCloseWindow().catch(reportError);
        return void answer(source).catch(reportError);
      }),
    [store],
  );
}
