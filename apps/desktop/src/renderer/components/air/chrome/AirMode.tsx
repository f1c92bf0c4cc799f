/*
 * Decides whether a window starts on the canvas, and lays the canvas over the shell while it is
 * open. The surface's code is loaded separately: chooseStartingSurface and the open action both
 * ask for it ahead of the first draw. From then on the shared atom leads, and the local isMounted
 * trails it on closing so that the exit can be seen.
 */
import { cn } from '@velto/ui';
import { useAtom } from 'jotai';
import { Suspense, useCallback, useEffect, useState, type ComponentProps } from 'react';
import { useAction } from '../../../actions/registry.tsx';
import { airOpenAtom, beginWhereWanted, openAirAtStart } from '../../../atoms/air.ts';
import { hasCanvas } from '../../../lib/air/air-focus.ts';
import { getClassicModeEnabled, useClassicMode } from '../../../lib/air/classic-mode.ts';
import { loadedLater } from '../../../lib/loaded-later.ts';
import { CrashGuard } from '../../app-shell/CrashGuard.tsx';
import type * as Surface from './AirSurface.tsx';

/**
 * Must outlast the 150 ms transition below, or the layer would vanish in the middle of its fade.
 */
const EXIT_MS = 160;

const { useModule: useSurface, loadAhead } = loadedLater(() => import('./AirSurface.tsx'));

/**
 * Until the module is there, a marked empty element stands in its place; the props are passed on
 * once it has come.
 */
function AirSurface(props: ComponentProps<typeof Surface.default>) {
  const surface = useSurface();
  return surface ? <surface.default {...props} /> : <div data-awaits-composer />;
}

/** A window begins on the canvas, but for classic mode and for one that was opened to show one page. */
export function chooseStartingSurface(): void {
  // Runs before the checks, so it also takes effect in windows that then stay on the shell.
  beginWhereWanted(location.search);
  const showsOnePage = new URLSearchParams(location.search).get('focused') === 'true';
  // The order matters: openAirAtStart is not called at all for a one-page window or in classic
  // mode. With "?focused=true" the function ends here and loads nothing.
  if (showsOnePage || getClassicModeEnabled() || !openAirAtStart()) return;
  loadAhead();
}

/** Lays the canvas over the shell, and takes it away after its exit. */
export function AirMode() {
  // The canvas can be closed in classic mode alone; otherwise there is no shell to go back to by
  // the close button.
  const canClose = useClassicMode();
  const [isOpen, setOpen] = useAtom(airOpenAtom);
  const [isMounted, setMounted] = useState(isOpen);
  // A window that starts on the canvas must not show the shell through it.
  const [hasEntrance, setHasEntrance] = useState(!isOpen);
  const close = useCallback(() => setOpen(false), [setOpen]);
  // Starts the load before the state changes, so it need not wait for the surface to be drawn.
  const open = () => {
    loadAhead();
    setOpen(true);
  };
  useAction('app.canvas', open, { enabled: hasCanvas });
  // Since close is stable, this check runs after mounting and not on later draws. It corrects an
  // atom that says open where there is no canvas.
  useEffect(() => {
    if (!hasCanvas()) close();
  }, [close]);
  // Both corrections are made while drawing. Mounting has to happen before the null return below,
  // and the entrance is switched back on once the canvas has been closed, so the next opening is
  // animated.
  if (isOpen && !isMounted) setMounted(true);
  if (!isOpen && !hasEntrance) setHasEntrance(true);
  // Its cleanup cancels a pending removal if the canvas is opened again during the exit.
  useEffect(() => {
    if (isOpen) return undefined;
    const timer = setTimeout(() => setMounted(false), EXIT_MS);
    return () => clearTimeout(timer);
  }, [isOpen]);
  if (!isMounted) return null;
  return (
    <div
      id="air"
      inert={!isOpen}
      className={cn(
        'bg-background fixed inset-0 z-[100] overflow-clip transition-[opacity,scale] duration-150 ease-out',
        hasEntrance && 'starting:scale-[1.02] starting:opacity-0',
        !isOpen && 'scale-[1.02] opacity-0',
      )}
    >
      <CrashGuard>
        <Suspense>
          <AirSurface open={isOpen} canClose={canClose} onClose={close} />
        </Suspense>
      </CrashGuard>
    </div>
  );
}
