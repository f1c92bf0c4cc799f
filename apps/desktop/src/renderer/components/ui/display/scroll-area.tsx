import { cn } from '@velto/ui';
import type { ComponentProps, Ref } from 'react';

interface ScrollAreaProps extends Omit<ComponentProps<'div'>, 'ref'> {
  /** Receives the element that scrolls. */
  viewportRef?: Ref<HTMLDivElement>;
}

/** The caller gives its size. The style sheet draws the thin bars. */
export function ScrollArea({ viewportRef, className, ...props }: ScrollAreaProps) {
  return (
    <div
      ref={viewportRef}
      data-slot="scroll-area"
      className={cn('min-h-0 overflow-x-hidden overflow-y-auto overscroll-contain', className)}
      {...props}
    />
  );
}
