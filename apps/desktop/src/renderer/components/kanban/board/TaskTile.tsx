/*
 * Draws one task as a tile with title, marks, buttons, status, model, subtasks and a footer.
 * `TaskTile` hands its props on to the parts, and these leave out a control whose handler is
 * missing from `actions`. The tile in the drag overlay has no `actions` and so only shows the
 * task. A click on the tile opens the task, except on elements marked `data-no-dnd`, which have
 * clicks of their own. Whether the subtasks are unfolded is decided outside and comes in as
 * `expanded`.
 */
import { cn, DropdownMenu, IconButton, StyledDropdownMenuContent } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { ChevronRight, Clock, MessageSquare, Play } from 'lucide-react';
import { useState, type MouseEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { kanbanLivePulseAtom } from '../../../atoms/board.ts';
import { useKanbanColumnColors } from '../../../hooks/use-kanban-column-colors.ts';
import type { ProjectColorTreatment } from '../../../lib/theme/project-colors.ts';
import { useStatusLabel } from '../../entities/statuses/session-status.tsx';
import { SessionStatusMenu } from '../../entities/statuses/SessionStatusMenu.tsx';
import { ContextMenu } from '../../ui/context-menu.tsx';
import { MoreMenuTrigger } from '../../ui/lists/more-menu-trigger.tsx';
import { Popover, PopoverContent } from '../../ui/popover.tsx';
import { Age, formatCost, ModelChip, StatusBadge, TaskMarks, tint } from '../chips/chips.tsx';
import { SubtaskProgress, SubtaskRow } from '../chips/subtasks.tsx';
import { StatePill, useRunLabel } from '../results/state-pills.tsx';
import type { KanbanTask, TaskActions, TaskLookups } from '../types.ts';
import { AddSubtask, type ModelChoices } from './composers.tsx';

export interface TaskTileProps {
  task: KanbanTask;
  lookups: TaskLookups;
  treatment: ProjectColorTreatment;
  /**
   * Not state of the tile: `onToggleSubtasks` asks the owner to change it. So it outlives a tile
   * that is unmounted, and the copy in the drag overlay looks the same.
   */
  expanded: boolean;
  actions?: TaskActions;
  models?: ModelChoices;
}

/**
 * `anchor` is the whole state of the popover: set, it is open and stands at that element;
 * undefined, it is not rendered. Closing gives the focus back to the same element.
 */
function StatusPicker({ task, lookups, actions, live }: TaskTileProps & { live: boolean }) {
  const { t } = useTranslation();
  const [anchor, setAnchor] = useState<Element>();
  const labelOf = useStatusLabel();
  // When there is one, it replaces the name of the status both on the badge and in the button's
  // accessible name, so what is read out matches what is seen.
  const runLabel = useRunLabel(task);
  const status = lookups.statusesById.get(task.statusId);
  // A status id that the lookups do not know shows nothing. The hooks have to stay above this
  // return, since React needs them to run in the same order on each render.
  if (!status) return null;
  const badge = <StatusBadge status={status} live={live} label={runLabel} />;
  // A badge that cannot be changed must not look like a button to a screen reader.
  if (!actions?.onChangeStatus) return badge;
  // Closes the popover without waiting for the outcome. The badge keeps showing the old status
  // until a changed `task` comes in.
  const select = (statusId: string) => {
    setAnchor(undefined);
    actions.onChangeStatus?.(task.id, statusId);
  };
  return (
    <>
      <button
        type="button"
        data-no-dnd="true"
        aria-haspopup="listbox"
        aria-label={`${t('kanban.changeStatus')}: ${runLabel ?? labelOf(status)}`}
        className="flex min-w-0 rounded-full"
        onClick={({ currentTarget }) => setAnchor(currentTarget)}
      >
        {badge}
      </button>
      {anchor && (
        <Popover open modal onOpenChange={() => setAnchor(undefined)}>
          <PopoverContent
            aria-label={t('kanban.changeStatus')}
            anchor={anchor}
            finalFocus={() => anchor as HTMLElement}
            align="start"
            className="w-auto p-0"
          >
            <SessionStatusMenu states={lookups.statuses} activeState={task.statusId} onSelect={select} />
          </PopoverContent>
        </Popover>
      )}
    </>
  );
}

/**
 * The empty default lets `actions` be taken apart when the tile has none; all three controls then
 * drop out.
 */
function TileButtons({ task, actions = {} }: TaskTileProps) {
  const { t } = useTranslation();
  const { onRunSubtasks, onOpenChat, renderMenu } = actions;
  // A run is also at work while it judges what its steps have made.
  const isUnderWay =
    task.hasPendingPrompt ||
    (task.taskSlug && task.isProcessing) ||
    task.subtasks.some(({ runState }) => runState === 'running');
  // A task with a `taskSlug` can be run whenever it is not under way. Any other needs a pending
  // subtask that has a session: with states done, done and pending it can run, but as soon as one
  // is running it cannot.
  const canRun =
    !isUnderWay && (task.taskSlug || task.subtasks.some((row) => row.sessionId && row.runState === 'pending'));
  // The mark is on the wrapper, so one attribute keeps clicks on any of these buttons from also
  // opening the task.
  return (
    <div data-no-dnd="true" className="-my-1 -mr-1.5 ml-auto flex shrink-0 [&_svg]:size-3.5!">
      {onRunSubtasks && canRun && (
        <IconButton icon={<Play />} label={t('kanban.run')} onClick={() => onRunSubtasks(task.id)} />
      )}
      {onOpenChat && (
        <IconButton icon={<MessageSquare />} label={t('kanban.openChat')} onClick={() => onOpenChat(task.id)} />
      )}
      {renderMenu && (
        <DropdownMenu>
          <MoreMenuTrigger tooltip={false} />
          <StyledDropdownMenuContent align="end">{renderMenu(task)}</StyledDropdownMenuContent>
        </DropdownMenu>
      )}
    </div>
  );
}

function Subtasks({ task, expanded, actions = {} }: TaskTileProps) {
  const { t } = useTranslation();
  // Color of the column in which the task stands. It is undefined if the hook has none for that
  // column, and `SubtaskProgress` then uses its own default.
  const accent = useKanbanColumnColors().get(task.column)?.solid;
  const { onToggleSubtasks, onOpenChat } = actions;
  // `subtaskTotal` can be set while the list is still empty. With a total of 4 and no rows the bar
  // is drawn and reads 0/4.
  if (task.subtasks.length === 0 && !task.subtaskTotal) return null;
  return (
    <div>
      <div className="flex items-center gap-1">
        {onToggleSubtasks && (
          <IconButton
            data-no-dnd="true"
            icon={<ChevronRight className={cn('transition-transform', expanded && 'rotate-90')} />}
            label={t('kanban.subtasks')}
            aria-expanded={expanded}
            tooltip={false}
            className="-ml-1 size-5"
            onClick={() => onToggleSubtasks(task.id)}
          />
        )}
        <SubtaskProgress subtasks={task.subtasks} total={task.subtaskTotal} accent={accent} />
      </div>
      {expanded &&
        task.subtasks.map((subtask) => <SubtaskRow key={subtask.id} subtask={subtask} onOpen={onOpenChat} />)}
    </div>
  );
}

function Footer({ task, actions, models }: TaskTileProps) {
  // A missing count becomes 0 and is hidden, while a cost of 0 is shown, because that one is
  // checked against undefined. `lastMessageAt` goes through `Boolean` below since React would
  // print a bare 0.
  const { id, lastMessageAt, messageCount = 0, costUsd } = task;
  // As a constant it stays narrowed inside the `onAdd` callback, where TypeScript would again take
  // `actions?.onAddSubtask` for possibly undefined.
  const onAddSubtask = actions?.onAddSubtask;
  return (
    <div className="-mb-1 flex flex-wrap items-center gap-x-2 gap-y-1">
      {onAddSubtask && <AddSubtask taskId={id} models={models} onAdd={(...subtask) => onAddSubtask(id, ...subtask)} />}
      <div className="text-faint ml-auto flex items-center gap-2 text-xs *:flex *:items-center *:gap-1 [&_svg]:size-3">
        {Boolean(lastMessageAt) && (
          <span>
            <Clock />
            <Age time={lastMessageAt} />
          </span>
        )}
        {messageCount > 0 && (
          <span>
            <MessageSquare />
            {messageCount}
          </span>
        )}
        {costUsd !== undefined && <span>{formatCost(costUsd)}</span>}
      </div>
    </div>
  );
}

export function TaskTile(props: TaskTileProps) {
  const { task, lookups, treatment, actions } = props;
  // `StatusPicker` puts this label on the badge. It is read here as well, so that the pill for an
  // open run is left out when the badge already speaks of the run.
  const runLabel = useRunLabel(task);
  // Both must hold: the pulse is switched on and the task is processing. It then shows twice, as a
  // stronger ring around the tile and as a ping in the badge.
  const live = useAtomValue(kanbanLivePulseAtom) && Boolean(task.isProcessing);
  // Without a project or a project color there is neither stripe nor tint. With one, the stripe is
  // drawn under any treatment, and `stripe-tint` adds a background with 6% of the color.
  const color = lookups.projectsById.get(task.projectId ?? '')?.color;
  const open = ({ target, currentTarget }: MouseEvent) => {
    // React also hands on the clicks in the tile's menus, which stand elsewhere in the document.
    const isOwn = target instanceof Element && currentTarget.contains(target) && !target.closest('[data-no-dnd]');
    // The title button has no handler of its own. Its click bubbles up to the article and is
    // handled here, and so pressing Enter on the focused title opens the task too.
    if (isOwn) actions?.onTaskClick?.(task.id);
  };
  const tile = (
    <article
      aria-label={task.title}
      className={cn(
        'bg-paper relative overflow-hidden rounded-lg shadow-xs ring-1 select-none',
        live ? 'ring-accent/60 ring-2' : 'ring-line hover:ring-line-strong',
      )}
      onClick={open}
    >
      {color && <span aria-hidden className="absolute inset-y-0 left-0 w-[3px]" style={{ background: color }} />}
      <div
        className="flex flex-col gap-2 px-3 py-2.5"
        // A resting finger lifts the tile; the context menu would open over the drag. The button leads to it.
        onTouchStart={(event) => event.stopPropagation()}
        style={{ background: color && treatment === 'stripe-tint' ? tint(color, 6) : undefined }}
      >
        <div className="flex items-start gap-1.5 [&>svg]:mt-1">
          <button type="button" className="min-w-0 text-left font-medium">
            <span className="line-clamp-3 wrap-anywhere">{task.title}</span>
          </button>
          <TaskMarks isFlagged={task.isFlagged} hasPendingPrompt={task.hasPendingPrompt} />
          <TileButtons {...props} />
        </div>
        <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <StatusPicker {...props} live={live} />
          {task.openRun && !runLabel && <StatePill state={task.openRun} />}
          <ModelChip short model={task.model} />
        </div>
        <Subtasks {...props} />
        <Footer {...props} />
      </div>
    </article>
  );
  // The same `renderMenu` also fills the menu behind the tile's button, so both offer the same
  // entries.
  return actions?.renderMenu ? <ContextMenu menu={actions.renderMenu(task)}>{tile}</ContextMenu> : tile;
}
