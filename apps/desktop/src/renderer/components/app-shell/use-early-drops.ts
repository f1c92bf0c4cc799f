import { useStore } from 'jotai';
import { useEffect } from 'react';
import { airOpenAtom } from '../../atoms/air.ts';
import { hasOpenOverlay } from '../../lib/focus/overlays.ts';
import { findFirstField } from '../chat-input/composer/use-first-field.ts';

/** By a script of index.html. */
interface EarlyDrop {
  files: File[];
  clientX: number;
  clientY: number;
}
declare global {
  interface Window {
    /** Gathers files that are dropped while there is a list for them. */
    earlyDrops?: EarlyDrop[];
  }
}

const LOOKS_EVERY_MS = 100;
/** A window can start at a page that takes no files. */
const MOST_LOOKS = 100;

const COMPOSER = '[data-main-composer]';
const ON_CANVAS = `[data-air-plane]:not([data-awaits-composer]), #air ${COMPOSER}`;

function dropAnew({ files, clientX, clientY }: EarlyDrop): void {
  const dataTransfer = new DataTransfer();
  for (const file of files) dataTransfer.items.add(file);
  const place = document.elementFromPoint(clientX, clientY) ?? document.body;
  place.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, clientX, clientY, dataTransfer }));
}

/** Files that are dropped while the application loads lie where they were dropped once somebody can take them. */
export function useEarlyDrops(): void {
  const store = useStore();
  useEffect(() => {
    let looks = 0;
    const look = () => {
      const isTaken = document.querySelector(store.get(airOpenAtom) ? ON_CANVAS : COMPOSER) !== null;
      const isReady = isTaken && !findFirstField() && !hasOpenOverlay();
      const drops = window.earlyDrops ?? [];
      if (!isReady && (drops.length > 0 || ++looks < MOST_LOOKS)) return;
      clearInterval(timer);
      delete window.earlyDrops;
      for (const drop of drops) dropAnew(drop);
    };
    const timer = setInterval(look, LOOKS_EVERY_MS);
    return () => clearInterval(timer);
  }, [store]);
}
