import { useStore } from 'jotai';
import { useEffect } from 'react';
import { airOpenAtom } from '../../atoms/air.ts';
import { focusedSessionIdAtom } from '../../atoms/panel-stack.ts';
import { hasOpenOverlay } from '../../lib/focus/overlays.ts';

const holdsFiles = ({ dataTransfer }: DragEvent): boolean => dataTransfer?.types.includes('Files') ?? false;
const isField = (target: EventTarget | null): boolean =>
  target instanceof HTMLElement && (target.matches('input, textarea') || target.isContentEditable);

/** The composer that would get the files lights up, wherever in the window they are held. */
const showTarget = (isDragging: boolean): void => {
  document.documentElement.toggleAttribute('data-dragged-files', isDragging);
};

/** Files pasted or dropped where nobody takes them go to the chat that is in front. */
export function useStrayFiles(): void {
  const store = useStore();
  useEffect(() => {
    const take = (event: Event, list?: FileList | null) => {
      const files = [...(list ?? [])];
      if (files.length === 0 || hasOpenOverlay() || store.get(airOpenAtom)) return;
      event.preventDefault();
      const sessionId = store.get(focusedSessionIdAtom) ?? undefined;
      window.dispatchEvent(new CustomEvent('velto:paste-files', { detail: { files, sessionId } }));
    };
    const paste = (event: ClipboardEvent) => {
      if (!event.defaultPrevented && !isField(document.activeElement)) take(event, event.clipboardData?.files);
    };
    // Left alone, the browser would show a dropped file in place of the application.
    const allowDrop = (event: DragEvent) => {
      if (holdsFiles(event)) {
        event.preventDefault();
        if (!hasOpenOverlay()) showTarget(true);
      } else if (!event.defaultPrevented && !isField(event.target)) {
        // A link would be loaded, in a window over all others that closes again at once.
        event.preventDefault();
        if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
      }
    };
    const leave = (event: DragEvent) => {
      if (event.relatedTarget === null) showTarget(false);
    };
    const drop = (event: DragEvent) => {
      showTarget(false);
      if (event.defaultPrevented || !holdsFiles(event)) return;
      event.preventDefault();
      take(event, event.dataTransfer?.files);
    };
    window.addEventListener('paste', paste);
    window.addEventListener('dragover', allowDrop);
    window.addEventListener('dragleave', leave);
    window.addEventListener('drop', drop);
    return () => {
      window.removeEventListener('paste', paste);
      window.removeEventListener('dragover', allowDrop);
      window.removeEventListener('dragleave', leave);
      window.removeEventListener('drop', drop);
    };
  }, [store]);
}
