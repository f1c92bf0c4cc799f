/*
 * Makes a header cell both the source and the target of a column drag; the drop itself is left to
 * the surrounding provider.
 */
import { pointerIntersection } from '@dnd-kit/collision';
import { useDraggable, useDroppable } from '@dnd-kit/react';
import { cn } from '@velto/ui';
import { GripVertical } from 'lucide-react';
import type { ComponentProps } from 'react';

/** The head of a column that is moved by its grip. The drag has the type "column" and the column's id. */
export function SortableHeaderCell({ id, className, children, ...cell }: ComponentProps<'div'> & { id: string }) {
  // The ref sits on the grip, so controls passed as children can be pressed without starting a
  // drag.
  const { ref: dragRef, isDragSource } = useDraggable({ id, type: 'column' });
  // The pointer's position decides the hit, because the dragged grip is much smaller than a
  // column.
  const { ref: dropRef, isDropTarget } = useDroppable({ id, accept: 'column', collisionDetector: pointerIntersection });
  return (
    <div
      ref={dropRef}
      role="columnheader"
      {...cell}
      className={cn(
        'group/head relative flex h-full shrink-0 items-center',
        isDragSource && 'opacity-60',
        isDropTarget && 'bg-accent/10',
        className,
      )}
    >
      <span
        ref={dragRef}
        data-slot="column-grip"
        className="text-faint flex h-full cursor-grab items-center opacity-0 group-hover/head:opacity-100 pointer-coarse:opacity-100"
      >
        <GripVertical className="size-3" />
      </span>
      {children}
    </div>
  );
}
