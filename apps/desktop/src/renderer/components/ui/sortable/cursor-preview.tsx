/*
 * Draws a label that follows the pointer during a drag, through a portal into the body, so no
 * scrolling or clipping parent cuts it off.
 */
import { DragOverlay, useDragDropMonitor } from '@dnd-kit/react';
import { useState, type ReactNode } from 'react';
import { createPortal } from 'react-dom';

/**
 * Gap in pixels between pointer and label, on both axes.
 */
const DISTANCE = 14;

/** What is dragged, as a label beside the pointer: a whole row would hide the target. */
export function CursorPreview({ labelOf }: { labelOf: (id: string) => ReactNode }) {
  const [offset, setOffset] = useState({ left: 0, top: 0 });
  useDragDropMonitor({
    onDragStart({ operation: { source, position } }) {
      // The overlay starts at the dragged element's corner, so the grab point inside it is added:
      // element at 100, pointer at 130 gives a left of 30 + 14 = 44.
      const { x = 0, y = 0 } = source?.element?.getBoundingClientRect() ?? {};
      setOffset({ left: position.initial.x - x + DISTANCE, top: position.initial.y - y + DISTANCE });
    },
  });
  const preview = (
    <DragOverlay dropAnimation={null}>
      {({ id }) => (
        <div
          style={offset}
          className="bg-popover text-foreground ring-line-strong absolute w-max max-w-[280px] truncate rounded-full px-3 py-1.5 font-medium shadow-lg ring-1"
        >
          {labelOf(String(id))}
        </div>
      )}
    </DragOverlay>
  );
  return createPortal(preview, document.body);
}
