/*
 * Shows one background task as a chip that opens a menu for viewing its output and, while it runs,
 * stopping it. The task's status decides the icon, the tint, and whether a live counter or a final
 * word stands at the end. Output is fetched on demand, kept in a ref, and goes to the overlay
 * callback if there is one, otherwise to the clipboard. Stopping is left to the parent through
 * onKillTask.
 */
import { cn, escapeToLine, PopupMenu, Spinner, StyledDropdownMenuItem, StyledDropdownMenuSeparator } from '@velto/ui';
import { ChevronDown, CircleCheck, CircleX, ScrollText, Square, TriangleAlert } from 'lucide-react';
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { BackgroundTask } from '../../../atoms/sessions/background-tasks.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { useNow } from '../../../lib/use-interval.ts';
import { toast } from '../../ui/toaster.tsx';
import { formatElapsed, shortenId } from './task-display.ts';
import { failWith } from '../../ui/show-failure.ts';

const TYPE_KEYS = { agent: 'chat.taskTypeAgent', shell: 'chat.taskTypeShell', workflow: 'chat.taskTypeWorkflow' };
/**
 * Keyed by every status but running. A status without an entry here would leave the ending
 * undefined, and the chip would look like a running task.
 */
const ENDINGS = {
  completed: { icon: <CircleCheck className="text-success" />, key: 'chat.taskStatusDone', tint: '' },
  failed: { icon: <CircleX className="text-destructive" />, key: 'chat.taskStatusFailed', tint: 'bg-destructive/10' },
  stopped: { icon: <Square className="opacity-60" />, key: 'chat.taskStatusStopped', tint: '' },
  orphaned: { icon: <TriangleAlert className="text-info" />, key: 'chat.taskStatusOrphaned', tint: 'bg-info/10' },
};

export interface TerminalOverlayData {
  command: string;
  output: string;
  description?: string;
  toolType: 'bash' | 'grep' | 'glob';
}

interface TaskActionMenuProps {
  task: BackgroundTask;
  onKillTask: (taskId: string) => void;
  /** Without it the output goes to the clipboard. */
  onShowTerminalOverlay?: (data: TerminalOverlayData) => void;
}

/** Counts for itself: some backends report no progress. */
function Elapsed({ task }: { task: BackgroundTask }) {
  // Takes the larger of the local clock and the reported time. Started 12.7 s ago with 10
  // reported, it shows 12 seconds; with 15 reported, it shows 15. A clock that is behind startTime
  // gives a negative number, which the reported time then outweighs.
  const ownSeconds = (useNow(1000) - task.startTime) / 1000;
  return formatElapsed(Math.floor(Math.max(ownSeconds, task.elapsedSeconds)));
}

export function TaskActionMenu({ task, onKillTask, onShowTerminalOverlay }: TaskActionMenuProps) {
  const { t } = useTranslation();
  // Undefined stands for running, and the spinner, the counter and the stop item all hang on that.
  const ending = task.status === 'running' ? undefined : ENDINGS[task.status];
  // An intent of blanks becomes an empty string, which counts as none: the chip then falls back to
  // the shortened id, and the overlay's command to the type's label.
  const intent = task.intent?.trim();
  // The server hands an output out only once.
  const output = useRef<string | null>(null);
  const viewOutput = async () => {
    try {
      // Assigned only after the call succeeds, so a failed one leaves the ref null and the next
      // click asks again. Later views reuse the text for as long as this chip stays mounted.
      const text = (output.current ??= await desktopApi().getTaskOutput(task.id));
      if (onShowTerminalOverlay) {
        const command = intent || t(TYPE_KEYS[task.type]);
        // An overlay opens even without output and carries the placeholder text, whereas the
        // clipboard is left untouched in that case.
        onShowTerminalOverlay({
          command,
          output: text || t('chat.noOutputYet'),
          description: intent,
          toolType: 'bash',
        });
      } else if (text) {
        // A refused clipboard write also ends in the catch below, under the same title as a failed
        // load.
        await navigator.clipboard.writeText(text);
        toast.success(t('toast.taskOutputCopied'));
      } else toast.info(t('chat.noOutputYet'));
    } catch (failure) {
      failWith(t('toast.failedToLoadTaskOutput'))(failure);
    }
  };
  return (
    <PopupMenu
      trigger={
        <button
          type="button"
          title={t(task.status === 'orphaned' ? 'chat.taskOrphanedHint' : 'chat.clickForTaskActions')}
          className={cn(
            'bg-fill-1 hover:bg-fill-3 flex h-[30px] max-w-full items-center gap-1.5 rounded-md px-2.5 text-sm whitespace-nowrap [&>svg]:size-3.5 [&>svg]:shrink-0',
            ending?.tint,
          )}
        >
          {ending?.icon ?? <Spinner className="text-accent size-3.5" />}
          <span className="text-faint">{t(TYPE_KEYS[task.type])}</span>
          <span title={intent} className={cn('max-w-[220px] truncate', !intent && 'font-mono')}>
            {intent ? escapeToLine(intent) : shortenId(task.id)}
          </span>
          {Boolean(task.agentsCompleted) && (
            <span className="text-muted">{t('chat.workflowAgentsDone', { number: task.agentsCompleted })}</span>
          )}
          <span className="text-faint tabular">{ending ? t(ending.key) : <Elapsed task={task} />}</span>
          <ChevronDown className="text-ghost" />
        </button>
      }
      align="start"
    >
      <StyledDropdownMenuItem onClick={() => void viewOutput()}>
        <ScrollText />
        {t('chat.viewOutput')}
      </StyledDropdownMenuItem>
      {!ending && (
        <>
          <StyledDropdownMenuSeparator />
          <StyledDropdownMenuItem variant="destructive" onClick={() => onKillTask(task.id)}>
            <Square />
            {t('chat.stopTask')}
          </StyledDropdownMenuItem>
        </>
      )}
    </PopupMenu>
  );
}
