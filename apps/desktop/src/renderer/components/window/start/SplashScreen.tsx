import { cn, VeltoMark } from '@velto/ui';
import { useEffect } from 'react';

const EXIT_MS = 500;

interface SplashScreenProps {
  isExiting?: boolean;
  onExitComplete?: () => void;
}

/** Covers a window while it starts. On its way out it lies over a ready window, and takes neither clicks nor keys. */
export function SplashScreen({ isExiting = false, onExitComplete }: SplashScreenProps) {
  // By the clock: a window in the background, or one with reduced motion, ends no transition.
  useEffect(() => {
    if (!isExiting || !onExitComplete) return undefined;
    const timer = setTimeout(onExitComplete, EXIT_MS);
    return () => clearTimeout(timer);
  }, [isExiting, onExitComplete]);
  return (
    <div
      aria-busy={!isExiting}
      className={cn(
        'bg-background pointer-events-none fixed inset-0 z-[600] grid place-items-center transition-opacity duration-500 ease-out',
        isExiting && 'opacity-0 starting:opacity-100',
      )}
    >
      <VeltoMark
        className={cn(
          'text-ghost size-8 transition-[scale,opacity] duration-200 ease-[cubic-bezier(0.16,1,0.3,1)]',
          isExiting ? 'scale-300 opacity-0 starting:scale-150 starting:opacity-100' : 'scale-150',
        )}
      />
    </div>
  );
}
