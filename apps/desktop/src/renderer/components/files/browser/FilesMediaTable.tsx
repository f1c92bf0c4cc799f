import { useDragDropMonitor } from '@dnd-kit/react';
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import {
  cn,
  DropdownMenu,
  DropdownMenuTrigger,
  IconButton,
  StyledDropdownMenuCheckboxItem,
  StyledDropdownMenuContent,
} from '@velto/ui';
import { ChevronDown, ChevronUp, Columns3 } from 'lucide-react';
import type { PointerEvent, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { displayName, formatDate, formatSize, kindLabel, originLabel } from '../../../lib/workspace-files.ts';
import { followDrag } from '../../ui/resize/follow-drag.ts';
import { SortableHeaderCell } from '../../ui/sortable/sortable-header-cell.tsx';
import { FileTypeTile } from '../views/Thumb.tsx';
import { WindowedFiles } from '../views/WindowedFiles.tsx';
import { DraggableItem, type BrowserViewProps } from './DraggableItem.tsx';
import { COLUMNS, isColumnId, type ColumnId, type TableLayout, COLUMN_IDS } from './table-layout.ts';
import type { FileBrowser } from './use-file-browser.ts';
import { cycleSort, moveColumn, orderedColumns } from '../../../lib/table-columns.ts';

const ROWS = { rowHeight: 36 };
const MIN_COLUMN_WIDTH = 64;
/** Of the checkboxes at the start, and of the columns' menu at the end. */
const EDGE_WIDTH = 36;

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

const widthOf = ({ columnSizing }: TableLayout, id: ColumnId): number => columnSizing[id] ?? COLUMNS[id].width;

function ColumnHead({ id, browser: { layout, changeLayout } }: { id: ColumnId; browser: FileBrowser }) {
  const { t } = useTranslation();
  const { sorting, columnSizing } = layout;
  const sort = sorting.find((one) => one.id === id);
  const width = widthOf(layout, id);
  const Arrow = sort?.desc ? ChevronDown : ChevronUp;
  const resize = (press: PointerEvent<HTMLElement>) =>
    followDrag(press, (x) =>
      changeLayout({ columnSizing: { ...columnSizing, [id]: Math.max(MIN_COLUMN_WIDTH, width + x) } }),
    );
  return (
    <SortableHeaderCell id={id} style={{ width }} aria-sort={sort && (sort.desc ? 'descending' : 'ascending')}>
      <button
        type="button"
        className="hover:text-foreground flex h-full min-w-0 flex-1 items-center gap-1 uppercase"
        onClick={({ shiftKey }) => changeLayout({ sorting: cycleSort(sorting, id, shiftKey) })}
      >
        <span className="truncate">{t(COLUMNS[id].titleKey)}</span>
        {sort && <Arrow className="size-3 shrink-0" />}
        {sort && sorting.length > 1 && (
          <span className="bg-fill-3 size-4 shrink-0 rounded-full">{sorting.indexOf(sort) + 1}</span>
        )}
      </button>
      <div
        aria-hidden
        className="border-line hover:border-accent h-4 w-1.5 cursor-col-resize touch-none border-r"
        onPointerDown={resize}
      />
    </SortableHeaderCell>
  );
}

function ColumnsMenu({ browser: { layout, changeLayout } }: { browser: FileBrowser }) {
  const { t } = useTranslation();
  const { columnVisibility } = layout;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger>
        <IconButton label={t('files.columns')} className="ml-auto">
          <Columns3 />
        </IconButton>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="end">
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
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}

export function FilesMediaTable({ browser, onOpen }: BrowserViewProps) {
  const { t } = useTranslation();
  const { layout, shown, selection } = browser;
  const order = orderedColumns(layout.columnOrder, COLUMN_IDS);
  const columns = order.filter((id) => layout.columnVisibility[id] !== false);
  useDragDropMonitor({
    onDragEnd({ canceled, operation }) {
      const [id, target] = [operation.source?.id, operation.target?.id];
      if (!canceled && isColumnId(id) && isColumnId(target))
        browser.changeLayout({ columnOrder: moveColumn(order, id, target) });
    },
  });
  const hasAll = selection.size === shown.length;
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
        <ColumnHead key={id} id={id} browser={browser} />
      ))}
      <ColumnsMenu browser={browser} />
    </>
  );
  const renderFile = (file: WorkspaceFile) => (
    <DraggableItem file={file} browser={browser} onOpen={onOpen} boxClassName="top-2.75 left-4">
      {({ isSelected, onClick }) => (
        <button
          type="button"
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
