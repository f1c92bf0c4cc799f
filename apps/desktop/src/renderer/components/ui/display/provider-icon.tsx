import { cn } from '@velto/ui';
import type { ReactNode } from 'react';
import { isDrawnInTextColor } from '../../../lib/providers/provider-icons.ts';

interface ProviderIconProps {
  /** What `getProviderIcon` answered. */
  src: string | null;
  fallback?: ReactNode;
  className?: string;
}

export function ProviderIcon({ src, fallback = null, className }: ProviderIconProps) {
  if (!src) return fallback;
  const box = cn('inline-block size-3.5 shrink-0', className);
  // As a picture such a mark would be black, also in a dark window.
  if (isDrawnInTextColor(src)) {
    return (
      <span
        aria-hidden
        className={cn('bg-current forced-color-adjust-none', box)}
        style={{ mask: `url("${src}") center / contain no-repeat` }}
      />
    );
  }
  return <img src={src} alt="" draggable={false} className={box} />;
}
