/*
 * Draws the board as a row of columns and lets tiles be dragged from one to another. The board
 * sorts the tasks with `placeTasks` and hands a column just its own. It holds the id of the
 * dragged task and the tile focused last, and passes both down, while tiles report focus back up
 * through `noteFocus`. A drag sets the id, the overlay draws a copy of the tile while the original
 * turns transparent, and a drop calls `onMoveTask`. Nothing is moved here: a tile changes its
 * column when new `tasks` come in.
 */
import { Cursor, PreventSelection } from '@dnd-kit/dom';
import { DragDropProvider, DragOverlay, useDraggable, useDroppable } from '@dnd-kit/react';
import { cn, IconButton } from '@velto/ui';
import { isFocusFree, takeFocus } from '@velto/ui/focus';
import { Plus } from 'lucide-react';
import { memo, startTransition, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { makeColumnColor, useKanbanColumnColors } from '../../../hooks/use-kanban-column-colors.ts';
import { useScrollPlace } from '../../../lib/navigation/use-scroll-place.ts';
import type { ProjectColorTreatment } from '../../../lib/theme/project-colors.ts';
import { VirtualList } from '../../ui/lists/virtual-list.tsx';
import { POINTER_DRAGGING } from '../../ui/sortable/drag-sensors.ts';
import { areTaskPropsEqual } from '../model/assemble-tasks.ts';
import { columnLabel, placeTasks } from '../model/placement.ts';
import type { ColumnActions, KanbanColumnMeta, KanbanTask, TaskActions, TaskLookups } from '../types.ts';
import { ColumnHeader } from './ColumnHeader.tsx';
import { NewTaskComposer, type ModelChoices } from './composers.tsx';
import { TaskTile, type TaskTileProps } from './TaskTile.tsx';

interface KanbanBoardProps {
  columns: readonly KanbanColumnMeta[];
  tasks: readonly KanbanTask[];
  lookups: TaskLookups;
  treatment: ProjectColorTreatment;
  expandedTaskIds: ReadonlySet<string>;
  actions: TaskActions;
  columnActions?: ColumnActions;
  models?: ModelChoices;
}

/** These two plugins add a rule for `*`, so that lifting and dropping would each have the whole window styled anew. */
const PLUGINS = POINTER_DRAGGING.plugins.filter((plugin) => plugin !== Cursor && plugin !== PreventSelection);

/**
 * Kept outside the component, so the lists get the same function on each render.
 */
const idOf = ({ id }: KanbanTask) => id;

/** The tile that had the focus last. */
interface TileFocus {
  id: string;
  /**
   * Taken from `:focus-visible`. Focus is given back to a moved tile only if this is true, so a
   * tile dropped with the mouse does not pull it in.
   */
  isByKeyboard: boolean;
}

interface DraggableTileProps extends TaskTileProps {
  /**
   * True for the tile in the column while its copy hangs in the overlay.
   */
  isLifted: boolean;
  keepsFocus: boolean;
  onFocus: (focus: TileFocus) => void;
}

/** The scroll bar takes most of the right one. Tiles wider than the column would let a drag scroll it sideways. */
const TILE_MARGIN = 'py-1 pr-0.5 pl-2 pointer-coarse:pr-2';

/**
 * Each drag and each noted focus renders all columns again. `areTaskPropsEqual` decides which
 * tiles follow, so a new prop that affects the look must be one that this comparison notices.
 */
const DraggableTile = memo(function DraggableTile({ isLifted, keepsFocus, onFocus, ...tile }: DraggableTileProps) {
  const { id } = tile.task;
  const element = useRef<HTMLDivElement>(null);
  // Without `onMoveTask` a drop could have no effect, so the tile cannot be lifted at all.
  useDraggable({ id, element, disabled: !tile.actions?.onMoveTask });
  // In another column the tile is a new element, and the focus went with the old one.
  useEffect(() => {
    // Runs when the tile mounts and when `keepsFocus` changes. The check leaves the focus alone if
    // something else has it by now. The first button in a tile is the one around its title.
    if (keepsFocus && isFocusFree()) takeFocus(element.current?.querySelector('button'));
  }, [keepsFocus]);
  // React's focus events bubble, so the wrapper hears of focus on any control inside the tile. A
  // lifted tile is made transparent, not removed: it keeps its room in the column, and the element
  // being dragged stays mounted.
  return (
    <div
      ref={element}
      className={cn(TILE_MARGIN, isLifted && 'opacity-0')}
      onFocus={({ target }) => onFocus({ id, isByKeyboard: target.matches(':focus-visible') })}
    >
      <TaskTile {...tile} />
    </div>
  );
}, areTaskPropsEqual);

/**
 * The board passes its own props on whole but replaces `tasks` with those of this column, so
 * `tasks.length` is the number in the header. `columns` still lists all of them, which the checks
 * for the first and the last remaining column need.
 */
interface KanbanColumnProps extends KanbanBoardProps {
  column: KanbanColumnMeta;
  /**
   * Given to all columns alike; a tile finds out by comparing ids whether it is meant. Undefined
   * between drags.
   */
  draggedId?: string;
  focus?: TileFocus;
  onFocus: (focus: TileFocus) => void;
}

function KanbanColumn(props: KanbanColumnProps) {
  const { draggedId, focus, onFocus } = props;
  const { column, columns, tasks, lookups, treatment, expandedTaskIds, actions, columnActions, models } = props;
  const { t } = useTranslation();
  // The column's id is also the id of the drop target, so `onDragEnd` can pass `target.id` on as
  // the new column.
  const { ref, isDropTarget } = useDroppable({ id: column.id });
  const builtIn = useKanbanColumnColors().get(column.id);
  // A color set on the column wins over the one the hook has for its id. With neither, `color` is
  // undefined and the column stays without tint and outline color.
  const color = column.color ? makeColumnColor(column.color) : builtIn;
  const label = columnLabel(column, t);
  // The handler for removing is held back while there is just one column, so the board cannot lose
  // its last. The composer stands in the first column, found by identity, which works because
  // `column` is taken from the same `columns` array.
  return (
    <section aria-label={label} className="flex max-w-[420px] min-w-[264px] flex-1 flex-col gap-2">
      <ColumnHeader
        {...columnActions}
        id={column.id}
        label={label}
        count={tasks.length}
        color={color}
        statuses={lookups.statuses}
        dropStatus={lookups.statusesById.get(column.dropStatusId ?? '')}
        onRemoveColumn={columns.length > 1 ? columnActions?.onRemoveColumn : undefined}
      />
      <div
        ref={ref}
        data-drop-target={isDropTarget || undefined}
        className="flex min-h-0 flex-1 flex-col rounded-xl py-1 -outline-offset-2 data-drop-target:outline-2"
        style={{
          background: color?.tint,
          outlineColor: color?.solid,
        }}
      >
        {column === columns[0] && actions.onCreateTask && (
          <div className="py-1 pr-3 pl-2">
            <NewTaskComposer onCreate={actions.onCreateTask} />
          </div>
        )}
        <VirtualList
          items={tasks}
          getKey={idOf}
          estimateSize={104}
          overscan={3}
          placeId={`board ${column.id}`}
          keptKey={draggedId ?? focus?.id}
          className="flex-1 overflow-x-hidden overflow-y-scroll"
          renderItem={(task) => (
            <DraggableTile
              {...{ task, lookups, treatment, actions, models, onFocus }}
              expanded={expandedTaskIds.has(task.id)}
              isLifted={task.id === draggedId}
              keepsFocus={task.id === focus?.id && focus.isByKeyboard}
            />
          )}
        />
      </div>
    </section>
  );
}

export function KanbanBoard(props: KanbanBoardProps) {
  const { columns, tasks, lookups, treatment, expandedTaskIds, actions, columnActions } = props;
  const { t } = useTranslation();
  // Undefined while nothing is dragged. The id is kept, not the task, so the overlay shows the
  // task as it is now even if it changes during the drag.
  const [draggedId, setDraggedId] = useState<string>();
  const [focus, setFocus] = useState<TileFocus>();
  // The press that begins a drag also gives the focus, and must not wait for the columns to be drawn again.
  const noteFocus = useCallback((next: TileFocus) => startTransition(() => setFocus(next)), []);
  // Memoized because a drag or a change of focus renders the board again without changing where
  // the tasks belong.
  const placed = useMemo(() => placeTasks(columns, tasks), [columns, tasks]);
  const scroller = useRef<HTMLDivElement>(null);
  useScrollPlace(scroller, 'board');
  // Searched in all tasks, not in one column. It is also undefined when the task vanishes during
  // the drag; the overlay is then empty and the drop does nothing.
  const dragged = tasks.find(({ id }) => id === draggedId);
  // `plugins` must come after the spread, or the full list in `POINTER_DRAGGING` would win over
  // the shortened one.
  return (
    <DragDropProvider
      {...POINTER_DRAGGING}
      plugins={PLUGINS}
      onDragStart={({ operation }) => setDraggedId(String(operation.source?.id))}
      onDragEnd={({ canceled, operation: { target } }) => {
        // A cancelled drag, a drop outside the columns and a drop in the task's own column all
        // leave things as they are. A task in column `a` dropped on column `b` calls
        // `onMoveTask(id, 'b')`.
        if (dragged && target && !canceled && target.id !== dragged.column)
          actions.onMoveTask?.(dragged.id, String(target.id));
        // Needed after a cancelled drag too, or the tile would stay transparent and its copy would
        // stay in the overlay.
        setDraggedId(undefined);
      }}
    >
      <div ref={scroller} className="flex min-h-0 flex-1 gap-3 overflow-x-auto p-3">
        {columns.map((column) => (
          <KanbanColumn
            {...props}
            key={column.id}
            column={column}
            tasks={placed.get(column.id) ?? []}
            draggedId={draggedId}
            focus={focus}
            onFocus={noteFocus}
          />
        ))}
        {columnActions?.onAddColumn && (
          <IconButton icon={<Plus />} label={t('kanban.column.add')} onClick={columnActions.onAddColumn} />
        )}
      </div>
      {/* Between drags it stands empty below the columns, where a margin would take room. */}
      <DragOverlay dropAnimation={null} className={dragged && TILE_MARGIN}>
        {dragged && (
          <div className="scale-[1.025] cursor-grabbing rounded-lg shadow-lg">
            <TaskTile
              task={dragged}
              lookups={lookups}
              treatment={treatment}
              expanded={expandedTaskIds.has(dragged.id)}
            />
          </div>
        )}
      </DragOverlay>
    </DragDropProvider>
  );
}
