/*
 * Wraps a drawn file so that it can be opened, selected and dragged. The children function draws
 * the row or cell from the file, its selected state and a click handler, and the wrapper lays a
 * checkbox over it. The selection belongs to the browser; the only state here is the element the
 * pointer has reached, which brings in the drag source.
 */
import { useDraggable } from '@dnd-kit/react';
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { cn } from '@velto/ui';
import { useState, type MouseEvent, type PointerEvent, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { displayName } from '../../../lib/workspace-files.ts';
import type { FileItemProps } from '../views/file-items.tsx';
import type { FileBrowser } from './use-file-browser.ts';

export interface BrowserViewProps {
  browser: FileBrowser;
  onOpen: (path: string) => void;
}

interface DraggableItemProps extends BrowserViewProps {
  file: WorkspaceFile;
  /** Where its checkbox stands. */
  boxClassName: string;
  children: (item: FileItemProps) => ReactNode;
}

/**
 * Makes the wrapper draggable from within it. The hidden span exists only during the drag, and
 * has-data-dragged on the wrapper looks for it to fade the item.
 */
function DragSource({ path, element }: { path: string; element: Element }) {
  const { isDragSource } = useDraggable({ id: path, type: 'file', element });
  return isDragSource && <span hidden data-dragged />;
}

/** Makes a row or a cell something that is opened, selected and dragged onto a folder. */
export function DraggableItem({ file, browser, onOpen, boxClassName, children }: DraggableItemProps) {
  // Making an item draggable costs more than drawing it, so it waits for the pointer. A finger presses at once.
  const [reached, setReached] = useState<Element>();
  // flushSync has the drag source rendered before this handler returns, so a press that follows
  // directly finds it mounted. An ordinary update could still be waiting then.
  const reach = ({ currentTarget }: PointerEvent) => flushSync(() => setReached(currentTarget));
  const isSelected = browser.selection.has(file.path);
  // With Cmd or Ctrl held, a click changes the selection and opens nothing.
  const onClick = ({ metaKey, ctrlKey }: MouseEvent) => (metaKey || ctrlKey ? browser.toggle : onOpen)(file.path);
  return (
    <div className="group/item relative h-full has-data-dragged:opacity-40" onPointerOver={reached ? undefined : reach}>
      {reached && <DragSource path={file.path} element={reached} />}
      {children({ file, isSelected, onClick })}
      <input
        type="checkbox"
        data-no-dnd="true"
        aria-label={displayName(file)}
        checked={isSelected}
        className={cn(
          'accent-accent absolute size-3.5 opacity-0 group-hover/item:opacity-100 checked:opacity-100 focus-visible:opacity-100 pointer-coarse:opacity-100',
          boxClassName,
        )}
        onChange={() => browser.toggle(file.path)}
      />
    </div>
  );
}
