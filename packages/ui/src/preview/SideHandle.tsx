/*
 * Draws a round handle that sits half over the left edge for "in" and half over the right edge for
 * "out", and passes a press on it to the caller.
 */
import type { PointerEventHandler } from 'react';
import { cn } from '../cn.ts';

interface SideHandleProps {
  side: 'in' | 'out';
  label: string;
  onPointerDown?: PointerEventHandler;
}

export function SideHandle({ side, label, onPointerDown }: SideHandleProps) {
  return (
    <button
      type="button"
      data-no-dnd="true"
      aria-label={label}
      onPointerDown={onPointerDown}
      className={cn(
        'bg-foreground/20 hover:bg-foreground/50 absolute top-1/2 z-10 size-4 -translate-y-1/2 rounded-full',
        side === 'in' ? '-left-2' : '-right-2',
      )}
    />
  );
}
