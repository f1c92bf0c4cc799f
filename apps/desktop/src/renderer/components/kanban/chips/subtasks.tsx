/*
 * Shows the subtasks of a task as a bar with one segment for each, and as rows with state, title,
 * mark and model. Both take their look from `runState` and ask `isSettled` what counts as
 * finished, so the number beside the bar matches the titles struck through in the rows.
 */
import { cn, Spinner } from '@velto/ui';
import { Circle, CircleCheck, CircleMinus, CircleSlash, CircleX } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { isSettled, type KanbanSubtask, type SubtaskRunState } from '../types.ts';
import { ModelChip, TaskMarks, tint } from './chips.tsx';

const PENDING_TRACK = tint('currentColor', 12);
/**
 * Shared by the icon and the bar, so a failed subtask has the same red in both.
 */
const FAILED_COLOR = '#ef4444';
/**
 * States without an entry, such as `done` and `running`, get the accent color in the bar. Pending
 * and cancelled ones look like empty track.
 */
const COLORS: Partial<Record<SubtaskRunState, string>> = {
  failed: FAILED_COLOR,
  pending: PENDING_TRACK,
  cancelled: PENDING_TRACK,
};

function RunStateIcon({ state }: { state: SubtaskRunState }) {
  const { t } = useTranslation();
  if (state === 'running') return <Spinner className="text-info" />;
  if (state === 'done') return <CircleCheck aria-label={t('common.done')} className="text-success size-3.5" />;
  if (state === 'skipped')
    return <CircleMinus aria-label={t('tasks.nodeStateSkipped')} className="text-faint size-3.5" />;
  if (state === 'cancelled')
    return <CircleSlash aria-label={t('tasks.nodeStateCancelled')} className="text-faint size-3.5" />;
  if (state === 'failed') return <CircleX aria-label={t('common.failed')} color={FAILED_COLOR} className="size-3.5" />;
  // Reached by `pending`, and by any state not named above.
  return <Circle aria-label={t('common.pending')} className="text-ghost size-3.5" />;
}

/** A row without a session opens nothing. */
export function SubtaskRow({ subtask, onOpen }: { subtask: KanbanSubtask; onOpen?: (sessionId: string) => void }) {
  const { sessionId, runState } = subtask;
  // Undefined unless there is both a session and a handler, which also disables the button. A
  // disabled row lets the pointer through, so in a tile the click lands on the tile itself and
  // opens the task.
  const open = sessionId && onOpen ? () => onOpen(sessionId) : undefined;
  return (
    <button
      type="button"
      disabled={!open}
      data-no-dnd="true"
      className="enabled:hover:bg-fill-2 flex min-h-7 w-full items-center gap-2 rounded-sm px-1 text-left text-sm disabled:pointer-events-none"
      onClick={open}
    >
      <span className="grid size-3.5 shrink-0 place-items-center">
        <RunStateIcon state={runState} />
      </span>
      <span
        className={cn(
          'min-w-0 flex-1 truncate',
          !sessionId && 'text-muted',
          isSettled(subtask) && 'text-faint line-through',
        )}
      >
        {subtask.title}
      </span>
      <TaskMarks hasPendingPrompt={subtask.hasPendingPrompt} />
      <ModelChip short model={subtask.model} className="w-16 shrink-0" />
    </button>
  );
}

interface SubtaskProgressProps {
  subtasks: readonly KanbanSubtask[];
  total?: number;
  accent?: string;
}

/**
 * Draws one segment for each subtask and writes the settled count beside it; the same two numbers
 * go to screen readers as value and maximum.
 */
export function SubtaskProgress({ subtasks, total = 0, accent = 'var(--color-accent)' }: SubtaskProgressProps) {
  const { t } = useTranslation();
  // The larger number wins, so the bar is never shorter than the list. A total of 5 with 3
  // subtasks gives 5 segments; a total of 2 with 3 subtasks gives 3.
  const length = Math.max(total, subtasks.length);
  if (length === 0) return null;
  // Segments beyond the known subtasks count as pending. With 5 segments and 3 subtasks, the last
  // two are drawn as empty track.
  const states = Array.from({ length }, (_, index) => subtasks[index]?.runState ?? 'pending');
  // Counts known subtasks only, so it cannot exceed `length`. One settled of three, with a total
  // of 5, reads 1/5.
  const done = subtasks.filter(isSettled).length;
  return (
    <div
      role="progressbar"
      aria-label={t('kanban.subtasks')}
      aria-valuemin={0}
      aria-valuemax={length}
      aria-valuenow={done}
      className="flex min-w-0 flex-1 items-center gap-2"
    >
      <div className="flex h-1 flex-1 gap-0.5 overflow-hidden">
        {states.map((state, index) => (
          <span
            key={index}
            className={cn('flex-1 rounded-full', state === 'running' && 'motion-safe:animate-pulse')}
            style={{ background: COLORS[state] ?? accent }}
          />
        ))}
      </div>
      <span className="text-faint text-xs tabular-nums">
        {done}/{length}
      </span>
    </div>
  );
}
