import { Accessibility, defaultPreset } from '@dnd-kit/dom';
import { DragDropProvider } from '@dnd-kit/react';
import { fileNameOf } from '@velto/ui';
import { useEffect, useRef, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { displayName } from '../../../lib/workspace-files.ts';
import { CursorPreview } from '../../ui/sortable/cursor-preview.tsx';
import { SmartPointerSensor } from '../../ui/sortable/drag-sensors.ts';
import { COLUMNS, isColumnId } from './table-layout.ts';
import type { FileBrowser } from './use-file-browser.ts';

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
      if (event.key !== 'Escape' || !(press.current instanceof PointerEvent)) return;
      event.stopImmediatePropagation();
      const { pointerId, pointerType } = press.current;
      document.body.dispatchEvent(new PointerEvent('pointercancel', { bubbles: true, pointerId, pointerType }));
    };
    window.addEventListener('keydown', cancel, true);
    return () => window.removeEventListener('keydown', cancel, true);
  }, []);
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
        if (!canceled && target && source?.type === 'file')
          store.assign(carriedBy(String(source.id)), target.data.folderId);
      }}
    >
      {children}
      <CursorPreview labelOf={labelOf} />
    </DragDropProvider>
  );
}
