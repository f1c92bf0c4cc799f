/*
 * Wraps a list so that its rows can be dragged onto groups. The start of a drag stores the row,
 * the end passes its item and the target's `dropId` to the list's `onDrop`, and the stored row
 * also feeds the label at the pointer.
 */
import { DragDropProvider, DragOverlay, useDraggable, useDragOperation, useDroppable } from '@dnd-kit/react';
import { useState } from 'react';
import { ListLines, type LineFrameProps, type ListLinesProps } from '../entity/list-lines.tsx';
import { POINTER_DRAGGING } from './drag-sensors.ts';

/** A group has no element of its own in a list that draws only what is in view: each of its lines takes drops. */
function DraggableLine({ line, children }: LineFrameProps) {
  // Lines without a `dropId` take no drops.
  const dropId = line.group?.dropId;
  const { ref: dragRef } = useDraggable({ id: line.key, disabled: line.kind !== 'row' });
  const { ref: dropRef } = useDroppable({ id: `on:${line.key}`, data: { dropId }, disabled: dropId === undefined });
  const { target } = useDragOperation();
  // Compares the group's id and not the line's, so all drawn lines of a group light up together.
  const isTarget = dropId !== undefined && target?.data.dropId === dropId;
  return (
    <div ref={dropRef} data-drop-target={isTarget || undefined} className="data-drop-target:bg-accent/10">
      <div ref={dragRef}>{children}</div>
    </div>
  );
}

export default function DraggableLines<Item>({ list, lines }: ListLinesProps<Item>) {
  // Keeps the item itself, so the drop does not have to find it in `lines` again.
  const [dragged, setDragged] = useState<{ key: string; item: Item }>();
  return (
    <DragDropProvider
      {...POINTER_DRAGGING}
      onDragStart={({ operation }) => {
        const line = lines.find(({ key }) => key === operation.source?.id);
        if (line?.kind === 'row') setDragged(line);
      }}
      onDragEnd={({ canceled, operation }) => {
        // Undefined when the row is let go outside of a target; the type check then skips the
        // drop. The stored row is cleared in every case, cancelled drags included.
        const dropId: unknown = operation.target?.data.dropId;
        if (dragged && !canceled && typeof dropId === 'string') list.dragging?.onDrop(dragged.item, dropId);
        setDragged(undefined);
      }}
    >
      <ListLines list={dragged ? { ...list, activeKey: dragged.key } : list} lines={lines} Frame={DraggableLine} />
      <DragOverlay dropAnimation={null} className="flex items-center px-4">
        {dragged && (
          <div className="bg-popover ring-line-strong max-w-[280px] truncate rounded-full px-3 py-1.5 font-medium shadow-lg ring-1">
            {list.dragging?.getLabel(dragged.item)}
          </div>
        )}
      </DragOverlay>
    </DragDropProvider>
  );
}
