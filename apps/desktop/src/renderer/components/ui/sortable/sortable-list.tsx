/*
 * Shows a list whose rows can be put in a new order, with spoken hints in the app's language. Each
 * row registers with its id and index; during a drag the library tracks the new index, and at the
 * end `drop` builds a new array from it for `onReorder`. The caller holds the order and has to
 * pass the new array back as `items`.
 */
import { Accessibility, defaultPreset, type Draggable } from '@dnd-kit/dom';
import { DragDropProvider, DragOverlay, type DragDropEventHandlers } from '@dnd-kit/react';
import { isSortable, useSortable } from '@dnd-kit/react/sortable';
import { i18n } from '@velto/shared/i18n/instance';
import { cn } from '@velto/ui';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { dragSensors } from './drag-sensors.ts';

export interface SortableItemData {
  id: string;
}

interface SortableListProps<Item extends SortableItemData> {
  items: readonly Item[];
  onReorder: (items: Item[]) => void;
  renderItem: (item: Item, isDragging: boolean) => ReactNode;
  renderOverlay?: (item: Item) => ReactNode;
  showOverlay?: boolean;
  className?: string;
}

/**
 * Returns a copy: moving 0 to 2 in a, b, c, d first gives b, c, d and then b, c, a, d. `from` must
 * not be negative, since -1 would take out the last item and put nothing back; `drop` checks for
 * that.
 */
const arrayMove = <Item,>(items: readonly Item[], from: number, to: number): Item[] =>
  items.toSpliced(from, 1).toSpliced(to, 0, ...items.slice(from, from + 1));

/**
 * Speaks the place counted from 1, so index 2 is read as "3".
 */
const tellPlace = ({ operation: { source } }: { operation: { source: Draggable | null } }) =>
  isSortable(source) ? String(source.index + 1) : undefined;

/** The library would speak English, and call what is moved by its id. */
const SPOKEN = defaultPreset.plugins.map((plugin) =>
  plugin === Accessibility
    ? Accessibility.configure({
        screenReaderInstructions: {
          // A getter, so the text is looked up when it is read and not when this module loads.
          get draggable() {
            return i18n.t('list.moveByKeys');
          },
        },
        announcements: { dragstart: tellPlace, dragover: tellPlace, dragend: tellPlace },
      })
    : plugin,
);

interface SortableItemProps {
  id: string;
  index: number;
  /**
   * True when a copy follows the pointer. The row itself then turns transparent but still takes up
   * its space.
   */
  hidesWhileDragged: boolean;
  children: (isDragging: boolean) => ReactNode;
}

function SortableItemWrapper({ id, index, hidesWhileDragged, children }: SortableItemProps) {
  const { t } = useTranslation();
  const { ref, isDragSource } = useSortable({ id, index });
  const dragged = cn('cursor-grabbing', hidesWhileDragged && 'opacity-0');
  return (
    // Without a role it would be made a button, which hides the controls inside it from screen readers.
    <div
      ref={ref}
      role="group"
      aria-label={String(index + 1)}
      aria-roledescription={t('flows.editor.dragHandle')}
      className={isDragSource ? dragged : 'cursor-grab transition-opacity duration-250'}
    >
      {children(isDragSource)}
    </div>
  );
}

/** Reorders by pointer or keyboard. Controls inside a row say `data-no-dnd="true"`. Load it lazily. */
export function SortableList<Item extends SortableItemData>(props: SortableListProps<Item>) {
  const { items, onReorder, renderItem, renderOverlay, showOverlay = true, className } = props;
  const drop: DragDropEventHandlers['onDragEnd'] = ({ canceled, operation: { source } }) => {
    if (canceled || !isSortable(source)) return;
    // `items` still has the old order here, while `source.index` is already the new place. A row
    // dropped where it began, or one no longer in `items`, changes nothing.
    const from = items.findIndex(({ id }) => id === source.id);
    if (from >= 0 && from !== source.index) onReorder(arrayMove(items, from, source.index));
  };
  // Draws nothing if the item has left the list during the drag. Without a `renderOverlay`, or
  // when that gives null, the copy is the row as it looks at rest.
  const drawCopy = (source: { id: unknown }) => {
    const item = items.find(({ id }) => id === source.id);
    return (
      item && <div className="bg-popover rounded-md shadow-lg">{renderOverlay?.(item) ?? renderItem(item, false)}</div>
    );
  };
  return (
    <DragDropProvider sensors={dragSensors} plugins={SPOKEN} onDragEnd={drop}>
      <div className={className}>
        {items.map((item, index) => (
          <SortableItemWrapper key={item.id} id={item.id} index={index} hidesWhileDragged={showOverlay}>
            {(isDragging) => renderItem(item, isDragging)}
          </SortableItemWrapper>
        ))}
      </div>
      {showOverlay && <DragOverlay>{drawCopy}</DragOverlay>}
    </DragDropProvider>
  );
}
