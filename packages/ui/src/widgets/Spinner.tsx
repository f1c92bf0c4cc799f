/*
 * Draws a turning ring, a faint full circle under a stronger quarter arc, hidden from assistive
 * technology, so the caller announces any wait.
 */
import { cn } from '../cn.ts';

/** Sized and coloured by its class. */
export function Spinner({ className }: { className?: string }) {
  return (
    <svg viewBox="0 0 16 16" fill="none" aria-hidden className={cn('size-3.5 animate-spin', className)}>
      <circle cx="8" cy="8" r="6" stroke="currentColor" strokeWidth="1.75" opacity="0.2" />
      <path d="M14 8a6 6 0 0 0-6-6" stroke="currentColor" strokeWidth="1.75" strokeLinecap="round" />
    </svg>
  );
}
