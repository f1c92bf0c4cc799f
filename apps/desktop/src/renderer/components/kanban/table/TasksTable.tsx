/*
 * Shows tasks as a table that can be filtered, grouped, sorted and rearranged by dragging. The
 * stored layout is checked by readLayout, then shared by the toolbar, the column heads and the
 * rows, and each edit is merged into it and stored again. The tasks pass through the status filter
 * and toLines, which yields one flat list of group headers and rows for the virtual list. Rows and
 * column heads are dragged inside one provider, which tells the two apart when a drag starts. The
 * status filter and the closed groups are not part of the stored layout.
 */
import { DragDropProvider, DragOverlay, useDraggable, useDroppable } from '@dnd-kit/react';
import { cn } from '@velto/ui';
import { useAtom } from 'jotai';
import { atomWithStorage } from 'jotai/utils';
import { ChevronRight } from 'lucide-react';
import { memo, useMemo, useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { moveColumn, orderedColumns } from '../../../lib/table-columns.ts';
import { useToggledIds } from '../../../lib/toggled.ts';
import { VirtualList } from '../../ui/lists/virtual-list.tsx';
import { ColumnHead } from '../../ui/sortable/column-head.tsx';
import { POINTER_DRAGGING } from '../../ui/sortable/drag-sensors.ts';
import { StatusBadge } from '../chips/chips.tsx';
import { areTaskPropsEqual } from '../model/assemble-tasks.ts';
import type { KanbanTask } from '../types.ts';
import { ChatButton, TaskCell } from './cells.tsx';
import {
  readLayout,
  TASK_COLUMNS,
  toLines,
  widthOf,
  type ColumnId,
  type LayoutProps,
  type TableLayout,
  type TableLine,
  COLUMN_IDS,
  IN_PROGRESS,
} from './table-model.ts';
import { TableToolbar } from './TableToolbar.tsx';
import type { TaskViewProps } from './TasksListView.tsx';

/**
 * Typed as unknown because storage may hold anything; readLayout turns it into a layout. Reading
 * on init gives the first render the saved value instead of the empty default.
 */
const storedLayoutAtom = atomWithStorage<unknown>('velto.tasksTable', {}, undefined, { getOnInit: true });
const DROP_RING = 'bg-accent/10 ring-accent ring-1 ring-inset';

const keyOf = ({ key }: TableLine) => key;
/**
 * Includes hidden columns, which moving a column relies on: the order saved after a drag still
 * covers them.
 */
const columnsOf = (layout: TableLayout) => orderedColumns(layout.columnOrder, COLUMN_IDS);
const shownColumns = (layout: TableLayout) => columnsOf(layout).filter((id) => layout.columnVisibility[id] !== false);

type RowProps = Omit<TaskViewProps, 'tasks'> & { task: KanbanTask; layout: TableLayout };

const TaskDataRow = memo(function TaskDataRow({ task, layout, lookups, actions }: RowProps) {
  // The type lets only task drags land on rows and group headers, and data.taskId is what the drag
  // start looks up. Without a handler for status changes the row cannot be dragged.
  const drag = { id: `task:${task.id}`, type: 'task', data: { taskId: task.id }, disabled: !actions.onChangeStatus };
  const { ref: dragRef, isDragSource } = useDraggable(drag);
  // The id differs from the draggable's "task:" id, since one row is both source and target. Its
  // status travels in data, so a drop needs no lookup.
  const { ref, isDropTarget } = useDroppable({
    id: `row:${task.id}`,
    accept: 'task',
    data: { statusId: task.statusId },
  });
  // The dragged row is faded and gets no drop ring, even while the pointer is still over it.
  return (
    <div ref={ref} className={cn(isDragSource ? 'opacity-40' : isDropTarget && DROP_RING)}>
      <div
        ref={dragRef}
        role="row"
        className="border-line hover:bg-fill-1 flex h-9 items-center border-b select-none"
        onClick={() => actions.onTaskClick?.(task.id)}
      >
        {shownColumns(layout).map((id) => (
          <div
            key={id}
            role="cell"
            className={cn(
              'flex shrink-0 items-center gap-1.5 overflow-hidden pl-3',
              layout.grouping.length > 0 && 'first:pl-9',
            )}
            style={{ width: widthOf(layout, id) }}
          >
            <TaskCell column={id} task={task} lookups={lookups} />
          </div>
        ))}
        <div role="cell" className="flex px-1">
          <ChatButton task={task} actions={actions} />
        </div>
      </div>
    </div>
  );
}, areTaskPropsEqual);

interface GroupHeaderRowProps {
  id: string;
  dropStatusId?: string;
  isExpanded: boolean;
  onToggle: () => void;
  children: ReactNode;
}

/**
 * Only a header that stands for a real status accepts a drop; without dropStatusId there would be
 * no status to give the task.
 */
function GroupHeaderRow({ id, dropStatusId, isExpanded, onToggle, children }: GroupHeaderRowProps) {
  const { ref, isDropTarget } = useDroppable({
    id,
    accept: 'task',
    disabled: !dropStatusId,
    data: { statusId: dropStatusId },
  });
  return (
    <div ref={ref} role="row" className={cn('border-line border-b', isDropTarget ? DROP_RING : 'bg-fill-1')}>
      <div role="cell">
        <button
          type="button"
          aria-expanded={isExpanded}
          className="flex h-9 w-full items-center gap-2 px-3 font-medium"
          onClick={onToggle}
        >
          <ChevronRight className={cn('text-faint size-3.5', isExpanded && 'rotate-90')} />
          {children}
        </button>
      </div>
    </div>
  );
}

function TableLines({ tasks, lookups, actions, layout }: TaskViewProps & { layout: TableLayout }) {
  const { t } = useTranslation();
  const [closed, toggleGroup] = useToggledIds();
  const lines = useMemo(() => toLines(tasks, layout, lookups, closed), [tasks, layout, lookups, closed]);
  const isByStatus = layout.grouping[0] === 'status';
  const renderLine = (line: TableLine) => {
    if ('task' in line) return <TaskDataRow task={line.task} {...{ layout, lookups, actions }} />;
    // Looked up only when grouping by status, since a project or model name is no status id. Other
    // groupings therefore have headers that take no drops.
    const status = isByStatus ? lookups.statusesById.get(line.group) : undefined;
    const otherStatus = t(line.group === IN_PROGRESS ? 'kanban.column.inProgress' : 'kanban.noStatus');
    // When grouped by status, this text serves groups without a known status: open runs get the
    // label for work in progress, the others the label for no status. In other groupings the
    // group's own name is shown, or a dash when it is empty.
    const text = isByStatus ? otherStatus : line.group || '—';
    return (
      <GroupHeaderRow
        id={line.key}
        dropStatusId={status?.id}
        isExpanded={!closed.has(line.key)}
        onToggle={() => toggleGroup(line.key)}
      >
        {status ? <StatusBadge status={status} /> : text}
        <span className="text-faint text-sm tabular-nums">{line.count}</span>
      </GroupHeaderRow>
    );
  };
  // Also reached when the filter leaves no task over.
  if (lines.length === 0) return <p className="text-faint p-8 text-center">{t('common.noResults')}</p>;
  return (
    <VirtualList
      placeId="task table"
      items={lines}
      getKey={keyOf}
      estimateSize={36}
      className="flex-1"
      renderItem={renderLine}
    />
  );
}

/** A row takes the status of what it is dropped on; a header takes the place of another. */
function TableDragging({
  tasks,
  actions,
  layout,
  onChange,
  children,
}: TaskViewProps & LayoutProps & { children: ReactNode }) {
  const { t } = useTranslation();
  const [dragged, setDragged] = useState<{ label: string; task?: KanbanTask; column: ColumnId }>();
  return (
    <DragDropProvider
      {...POINTER_DRAGGING}
      onDragStart={({ operation: { source } }) => {
        // A column head matches no task here, and a missing task is what marks the drag as one of
        // a column.
        const task = tasks.find(({ id }) => id === source?.data.taskId);
        // For a task drag this holds the row's drag id rather than a column, so it may be read
        // only when no task was found.
        const column = source?.id as ColumnId;
        // The title comes first, so the column's label is looked up only for a column drag.
        setDragged({ task, column, label: task?.title ?? t(TASK_COLUMNS[column].labelKey) });
      }}
      onDragEnd={({ canceled, operation: { target } }) => {
        // Cleared before the checks, so the floating label also goes away after a cancelled drag.
        // The value read below is still the one from this render.
        setDragged(undefined);
        if (canceled || !target || !dragged) return;
        // Rows and group headers both carry statusId in their data, so either can be the target of
        // a task.
        if (dragged.task) actions.onChangeStatus?.(dragged.task.id, target.data.statusId);
        else onChange({ columnOrder: moveColumn(columnsOf(layout), dragged.column, target.id as ColumnId) });
      }}
    >
      {children}
      <DragOverlay dropAnimation={null} className="flex items-center overflow-visible!">
        {dragged && (
          <div className="bg-popover ring-line-strong max-w-[280px] shrink-0 truncate rounded-full px-3 py-1.5 font-medium shadow-lg ring-1">
            {dragged.label}
          </div>
        )}
      </DragOverlay>
    </DragDropProvider>
  );
}

export function TasksTable(props: TaskViewProps) {
  const { tasks, lookups } = props;
  const { t } = useTranslation();
  const [stored, setStored] = useAtom(storedLayoutAtom);
  const layout = useMemo(() => readLayout(stored), [stored]);
  const [statusIds, toggleStatus] = useToggledIds();
  // An empty set lets all tasks through. Only the lines get this filtered list; the drag provider
  // still has the full one from the props.
  const shown = useMemo(
    () => tasks.filter(({ statusId }) => statusIds.size === 0 || statusIds.has(statusId)),
    [tasks, statusIds],
  );
  // A patch replaces whole fields of the layout, so nested records such as columnSizing must be
  // copied by the caller. The checked layout is what gets stored, so defaults that stood in for
  // damaged fields are saved with the first edit.
  const editing = { layout, onChange: (patch: Partial<TableLayout>) => setStored({ ...layout, ...patch }) };
  return (
    <TableDragging {...props} {...editing}>
      <TableToolbar {...editing} statuses={lookups.statuses} shownStatusIds={statusIds} onToggleStatus={toggleStatus} />
      <div className="min-h-0 flex-1 overflow-x-auto">
        <div role="table" aria-label={t('sidebar.tasks')} className="flex h-full min-w-max flex-col">
          <div role="row" className="border-line text-muted flex h-8.5 border-y pr-13 text-sm font-medium">
            {shownColumns(layout).map((id) => (
              <ColumnHead
                key={id}
                id={id}
                title={t(TASK_COLUMNS[id].labelKey)}
                width={widthOf(layout, id)}
                sorting={layout.sorting}
                onSort={(sorting) => editing.onChange({ sorting })}
                onResize={(width) => editing.onChange({ columnSizing: { ...layout.columnSizing, [id]: width } })}
              />
            ))}
          </div>
          <TableLines {...props} tasks={shown} layout={layout} />
        </div>
      </div>
    </TableDragging>
  );
}
