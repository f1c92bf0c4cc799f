/*
 * Keeps the canvas mounted over the shell for as long as it is open, and a little longer so that
 * it can fade out. The shared atom says whether it should be open; the local isMounted follows at
 * once on opening and after a timer on closing. In between, the layer is inert and takes no input.
 */
import { cn } from '@velto/ui';
import { useAtom } from 'jotai';
import { lazy, Suspense, useCallback, useEffect, useState } from 'react';
import { useAction } from '../../actions/registry.tsx';
import { airOpenAtom } from '../../atoms/air.ts';
import { CrashGuard } from '../window/CrashGuard.tsx';

const AirSurface = lazy(() => import('./surface/AirSurface.tsx'));

/**
 * Slightly longer than the 150 ms transition, so the fade ends before the layer is removed.
 */
const EXIT_MS = 160;

/** Lays the canvas over the shell, and takes it away after its exit. */
export function AirMode({ canClose = true }: { canClose?: boolean }) {
  const [isOpen, setOpen] = useAtom(airOpenAtom);
  const [isMounted, setMounted] = useState(isOpen);
  // A window that starts on the canvas must not show the shell through it.
  const [hasEntrance, setHasEntrance] = useState(!isOpen);
  const close = useCallback(() => setOpen(false), [setOpen]);
  useAction('app.canvas', () => setOpen(true));
  // Set while drawing, so React draws again at once and no empty frame comes first.
  if (isOpen && !isMounted) setMounted(true);
  if (!isOpen && !hasEntrance) setHasEntrance(true);
  // Opening again within the 160 ms clears the timer, and the same surface stays with its state.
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
