/*
 * Shows files as a table, a list or a grid, with the file at `selectedPath` marked and a click
 * reported through `onOpen`. The view mode picks an item component and its measures, and
 * `WindowedFiles` does the scrolling and draws only what is near the view. The header exists in
 * the table alone, and its presence also gives the whole the role of a table.
 */
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { cn, FileTypeIcon } from '@velto/ui';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { FilesViewMode } from '../../../atoms/files-media.ts';
import { displayName, formatDate, formatSize, groupFiles, kindLabel } from '../../../lib/workspace-files.ts';
import { FileGridCell, FileListRow, LIST_LAYOUT, type FileItemProps } from './file-items.tsx';
import { WindowedFiles } from './WindowedFiles.tsx';

export interface FilesViewProps {
  placeId?: string;
  files: WorkspaceFile[];
  viewMode: FilesViewMode;
  selectedPath: string | null;
  onOpen: (path: string) => void;
}

/**
 * Header and rows share these widths, which keeps the titles above their values; the third column,
 * the size, is aligned right.
 */
const COLUMNS =
  'grid size-full grid-cols-[minmax(0,1fr)_80px_70px_100px] items-center gap-3 px-4 text-left *:truncate *:nth-3:text-right';

function TableRow({ file, isSelected, ...button }: FileItemProps) {
  return (
    <button
      type="button"
      aria-current={isSelected}
      {...button}
      className={cn(COLUMNS, 'text-muted tabular -outline-offset-2', isSelected ? 'bg-accent/10' : 'hover:bg-fill-1')}
    >
      <span className="text-foreground font-medium">
        <FileTypeIcon fileName={file.name} className="text-muted mr-2 inline size-4" />
        {displayName(file)}
      </span>
      <span>{kindLabel(file.name)}</span>
      <span>{formatSize(file.size)}</span>
      <span>{formatDate(file.mtime)}</span>
    </button>
  );
}

const VIEWS = {
  table: { Item: TableRow, layout: { rowHeight: 37 } },
  list: { Item: FileListRow, layout: LIST_LAYOUT },
  grid: {
    Item: (props: FileItemProps) => <FileGridCell hasCaption {...props} />,
    layout: { cell: 132, gap: 8, captionHeight: 40 },
  },
};

/** Scrolls itself, so it needs a bounded height. */
export function FilesView({ files, viewMode, selectedPath, onOpen, placeId }: FilesViewProps) {
  const { t } = useTranslation();
  // Memoised because new groups make `WindowedFiles` build all its lines again.
  const groups = useMemo(() => groupFiles(files), [files]);
  const { Item, layout } = VIEWS[viewMode];
  const titles = [t('common.name'), t('common.type'), t('files.colSize'), t('sidebar.groupByDate')];
  const header = viewMode === 'table' && (
    <div className={COLUMNS}>
      {titles.map((title) => (
        <span key={title} role="columnheader">
          {title}
        </span>
      ))}
    </div>
  );
  return (
    <WindowedFiles
      groups={groups}
      layout={layout}
      header={header}
      placeId={placeId}
      renderFile={(file) => (
        <Item file={file} isSelected={file.path === selectedPath} onClick={() => onOpen(file.path)} />
      )}
    />
  );
}
