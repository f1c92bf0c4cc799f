/*
 * Provides the drag and drop of the file browser: how a drag starts, the label beside the pointer,
 * cancelling with Escape, and the drop of files on a folder. Column heads are dragged in the same
 * context, but onDragEnd acts only on sources of type file and leaves them to the monitor in
 * FilesMediaTable. The press ref links the provider to the key listener, as it holds the event
 * that began the current drag.
 */
import { Accessibility, defaultPreset } from '@dnd-kit/dom';
import { DragDropProvider, DragOverlay, useDragDropMonitor } from '@dnd-kit/react';
import { fileNameOf } from '@velto/ui';
import { useEffect, useRef, useState, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { displayName } from '../../../lib/workspace-files.ts';
import { SmartPointerSensor } from '../../ui/sortable/drag-sensors.ts';
import { COLUMNS, isColumnId } from './table-layout.ts';
import type { FileBrowser } from './use-file-browser.ts';

const DISTANCE = 14;

/** What is dragged, as a label beside the pointer: a whole row would hide the target. */
function CursorPreview({ labelOf }: { labelOf: (id: string) => ReactNode }) {
  const [offset, setOffset] = useState({ left: 0, top: 0 });
  useDragDropMonitor({
    onDragStart({ operation: { source, position } }) {
      const { x = 0, y = 0 } = source?.element?.getBoundingClientRect() ?? {};
      // The offset counts from the corner of the dragged element. A press at x 250 on a row that
      // begins at x 100 gives 250 - 100 + 14 = 164, which is 14 pixels right of the pointer.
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

/** Keyboard users select files and move them from the toolbar. */
const SENSORS = [SmartPointerSensor];
const PLUGINS = defaultPreset.plugins.filter((plugin) => plugin !== Accessibility);

/** The one drag context of files and column heads. A selected file takes the whole selection along. */
export function FileDragging({
  browser: { selection, store },
  children,
}: {
  browser: FileBrowser;
  children: ReactNode;
}) {
  const { t } = useTranslation();
  const press = useRef<Event>(null);
  useEffect(() => {
    // Left alone, the key would close the sheet too.
    const cancel = (event: KeyboardEvent) => {
      // Outside a drag that a pointer began, the key passes on untouched.
      if (event.key !== 'Escape' || !(press.current instanceof PointerEvent)) return;
      event.stopImmediatePropagation();
      // The made-up event carries the id and type of the pointer that began the drag, so that it
      // speaks for that pointer and no other.
      const { pointerId, pointerType } = press.current;
      document.body.dispatchEvent(new PointerEvent('pointercancel', { bubbles: true, pointerId, pointerType }));
    };
    // Listens on window in the capture phase, ahead of handlers further down the page, as stopping
    // the event there would come too late for them.
    window.addEventListener('keydown', cancel, true);
    return () => window.removeEventListener('keydown', cancel, true);
  }, []);
  // With a.md and b.md selected, dragging a.md takes both, and dragging c.md takes c.md alone and
  // leaves the selection as it is.
  const carriedBy = (path: string) => (selection.has(path) ? [...selection] : [path]);
  const labelOf = (id: string) => {
    if (isColumnId(id)) return t(COLUMNS[id].titleKey);
    const count = carriedBy(id).length;
    return count > 1 ? t('common.itemCount', { count }) : displayName({ name: fileNameOf(id), origin: 'upload' });
  };
  return (
    <DragDropProvider
      sensors={SENSORS}
      plugins={PLUGINS}
      onDragStart={({ operation }) => {
        press.current = operation.activatorEvent;
      }}
      onDragEnd={({ canceled, operation: { source, target } }) => {
        press.current = null;
        // A drop beside the targets has no target and moves nothing.
        if (!canceled && target && source?.type === 'file')
          store.assign(carriedBy(String(source.id)), target.data.folderId);
      }}
    >
      {children}
      <CursorPreview labelOf={labelOf} />
    </DragDropProvider>
  );
}
