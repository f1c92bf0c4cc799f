import { useDraggable } from '@dnd-kit/react';
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { cn } from '@velto/ui';
import type { MouseEvent, ReactNode } from 'react';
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

/** Makes a row or a cell something that is opened, selected and dragged onto a folder. */
export function DraggableItem({ file, browser, onOpen, boxClassName, children }: DraggableItemProps) {
  const { ref, isDragSource } = useDraggable({ id: file.path, type: 'file' });
  const isSelected = browser.selection.has(file.path);
  const onClick = ({ metaKey, ctrlKey }: MouseEvent) => (metaKey || ctrlKey ? browser.toggle : onOpen)(file.path);
  return (
    <div ref={ref} className={cn('group/item relative h-full', isDragSource && 'opacity-40')}>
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
