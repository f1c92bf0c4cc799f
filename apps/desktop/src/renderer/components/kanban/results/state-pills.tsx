import { cn } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import type { KanbanTask } from '../types.ts';

export const TONES = {
  good: 'bg-success/12 text-success-ink',
  bad: 'bg-destructive/10 text-destructive-ink',
  busy: 'bg-info/12 text-info-ink',
  neutral: 'bg-fill-2 text-muted',
};

/** Of nodes and of whole runs. What somebody stopped has not failed, and is not red. */
const PILLS = new Map(
  Object.entries({
    done: { className: TONES.good, labelKey: 'tasks.nodeStateDone' },
    completed: { className: TONES.good, labelKey: 'tasks.nodeStateDone' },
    failed: { className: TONES.bad, labelKey: 'tasks.nodeStateFailed' },
    running: { className: TONES.busy, labelKey: 'tasks.nodeStateRunning' },
    verifying: { className: TONES.busy, labelKey: 'tasks.runVerifying' },
    cancelled: { className: TONES.neutral, labelKey: 'tasks.nodeStateCancelled' },
    stopped: { className: TONES.neutral, labelKey: 'tasks.nodeStateCancelled' },
    skipped: { className: TONES.neutral, labelKey: 'tasks.nodeStateSkipped' },
    pending: { className: TONES.neutral, labelKey: 'tasks.nodeStatePending' },
    waiting: { className: TONES.busy, labelKey: 'tasks.approvalTitle' },
    paused: { className: TONES.neutral, labelKey: 'tasks.runPaused' },
    interrupted: { className: TONES.neutral, labelKey: 'tasks.runInterrupted' },
  }),
);

export const resolveNodeStatePill = (state: string): { className: string; labelKey?: string } =>
  PILLS.get(state) ?? { className: TONES.neutral };

/**
 * A task whose run has begun is "To do" only because most workspaces have no status for work in progress. Answers what
 * its status badge says instead.
 */
export function useRunLabel({ openRun, statusId }: Pick<KanbanTask, 'openRun' | 'statusId'>): string | undefined {
  const { t } = useTranslation();
  const { labelKey } = resolveNodeStatePill(openRun ?? '');
  return labelKey && statusId === 'todo' ? t(labelKey) : undefined;
}

export function StatePill({ state }: { state: string }) {
  const { t } = useTranslation();
  const { className, labelKey } = resolveNodeStatePill(state);
  return (
    <span className={cn('shrink-0 rounded-full px-2 py-0.5 text-xs font-medium', className)}>
      {labelKey ? t(labelKey) : state}
    </span>
  );
}
