/*
 * Draws the files as a table whose columns can be sorted, resized, hidden and moved. These choices
 * live in browser.layout, and each control hands changeLayout only the part it changes, so the
 * component keeps no state. Heads and cells use the same list of visible columns and the same
 * widthOf, which keeps them in line. WindowedFiles places the header and the groups, and
 * renderFile wraps each row in DraggableItem for opening, selecting and dragging.
 */
import { useDragDropMonitor } from '@dnd-kit/react';
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { cn, IconButton, PopupMenu, StyledDropdownMenuCheckboxItem } from '@velto/ui';
import { Columns3 } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { displayName, formatDate, formatSize, kindLabel, originLabel } from '../../../lib/workspace-files.ts';
import { ColumnHead } from '../../ui/sortable/column-head.tsx';
import { FileTypeTile } from '../views/Thumb.tsx';
import { WindowedFiles } from '../views/WindowedFiles.tsx';
import { DraggableItem, type BrowserViewProps } from './DraggableItem.tsx';
import { COLUMNS, isColumnId, type ColumnId, type TableLayout, COLUMN_IDS } from './table-layout.ts';
import type { FileBrowser } from './use-file-browser.ts';
import { moveColumn, orderedColumns } from '../../../lib/table-columns.ts';

const ROWS = { rowHeight: 36 };
/** Of the checkboxes at the start, and of the columns' menu at the end. */
const EDGE_WIDTH = 36;

/**
 * The Record type asks for a cell for each ColumnId, so a column added without one fails the type
 * check.
 */
const CELLS: Record<ColumnId, (file: WorkspaceFile) => ReactNode> = {
  name: (file) => (
    <span className="text-foreground flex items-center gap-2 font-medium">
      <FileTypeTile name={file.name} className="h-5.5 w-8 rounded-sm" />
      <span className="truncate">{displayName(file)}</span>
    </span>
  ),
  kind: ({ name }) => kindLabel(name),
  origin: ({ origin }) => originLabel(origin),
  size: ({ size }) => formatSize(size),
  date: ({ mtime }) => formatDate(mtime),
};

/**
 * A width set by resizing comes before the default one of the column.
 */
const widthOf = ({ columnSizing }: TableLayout, id: ColumnId): number => columnSizing[id] ?? COLUMNS[id].width;

/**
 * Lists the hidden columns too, in the table's order, so that they can be brought back. Only false
 * hides a column, and one without an entry is shown. The name can't be switched off here.
 */
function ColumnsMenu({ browser: { layout, changeLayout } }: { browser: FileBrowser }) {
  const { t } = useTranslation();
  const { columnVisibility } = layout;
  return (
    <PopupMenu trigger={<IconButton icon={<Columns3 />} label={t('files.columns')} className="ml-auto" />} align="end">
      {orderedColumns(layout.columnOrder, COLUMN_IDS).map((id) => (
        <StyledDropdownMenuCheckboxItem
          key={id}
          disabled={id === 'name'}
          checked={columnVisibility[id] !== false}
          onCheckedChange={(isShown) => changeLayout({ columnVisibility: { ...columnVisibility, [id]: isShown } })}
        >
          {t(COLUMNS[id].titleKey)}
        </StyledDropdownMenuCheckboxItem>
      ))}
    </PopupMenu>
  );
}

export function FilesMediaTable({ browser, onOpen }: BrowserViewProps) {
  const { t } = useTranslation();
  const { layout, shown, selection } = browser;
  const order = orderedColumns(layout.columnOrder, COLUMN_IDS);
  const columns = order.filter((id) => layout.columnVisibility[id] !== false);
  // Files are dragged in the same context, so a drop moves a column only if both ids are those of
  // columns. The move is made in the full order and not in the visible one, so hidden columns keep
  // a place in it.
  useDragDropMonitor({
    onDragEnd({ canceled, operation }) {
      const [id, target] = [operation.source?.id, operation.target?.id];
      if (!canceled && isColumnId(id) && isColumnId(target))
        browser.changeLayout({ columnOrder: moveColumn(order, id, target) });
    },
  });
  // Compares counts and not paths, so it relies on the selection holding only shown files. The
  // case of 0 and 0 doesn't come up, as Body draws the table only when there are files to show.
  const hasAll = selection.size === shown.length;
  // The checkbox takes 16 pixels before it, 14 itself and 6 after it, at a root size of 16. That
  // makes 36, the same as pl-9 at the start of each row, so the heads stand above their cells.
  const header = (
    <>
      <input
        type="checkbox"
        aria-label={t('files.filterAll')}
        checked={hasAll}
        className="accent-accent mr-1.5 ml-4 size-3.5 shrink-0"
        onChange={() => browser.setSelection(new Set(hasAll ? [] : shown.map(({ path }) => path)))}
      />
      {columns.map((id) => (
        <ColumnHead
          key={id}
          id={id}
          title={t(COLUMNS[id].titleKey)}
          width={widthOf(layout, id)}
          sorting={layout.sorting}
          onSort={(sorting) => browser.changeLayout({ sorting })}
          onResize={(width) => browser.changeLayout({ columnSizing: { ...layout.columnSizing, [id]: width } })}
        />
      ))}
      <ColumnsMenu browser={browser} />
    </>
  );
  // The whole row is one button, and the checkbox is its sibling in DraggableItem, so ticking it
  // doesn't open the file.
  const renderFile = (file: WorkspaceFile) => (
    <DraggableItem file={file} browser={browser} onOpen={onOpen} boxClassName="top-2.75 left-4">
      {({ isSelected, onClick }) => (
        <button
          type="button"
          aria-current={isSelected}
          className={cn(
            'text-muted tabular flex size-full items-center pl-9 text-left -outline-offset-2',
            isSelected ? 'bg-accent/10' : 'hover:bg-fill-1',
          )}
          onClick={onClick}
        >
          {columns.map((id) => (
            <span key={id} className="shrink-0 truncate px-3" style={{ width: widthOf(layout, id) }}>
              {CELLS[id](file)}
            </span>
          ))}
        </button>
      )}
    </DraggableItem>
  );
  // Starts from both edges and adds the visible columns: two of 200 and 100 pixels give 2 * 36 +
  // 300 = 372.
  const minWidth = columns.reduce((sum, id) => sum + widthOf(layout, id), 2 * EDGE_WIDTH);
  return (
    <WindowedFiles
      groups={browser.groups}
      layout={ROWS}
      header={header}
      minWidth={minWidth}
      collapsed={browser.collapsed}
      onToggleGroup={browser.toggleGroup}
      renderFile={renderFile}
    />
  );
}
