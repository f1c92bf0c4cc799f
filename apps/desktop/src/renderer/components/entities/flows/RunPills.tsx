/*
 * Draws a row of pills for flow runs, each opening its run, and sums up those beyond the limit in
 * a last pill. The caller decides which runs are listed and in what order; a run that drops out of
 * the list is kept on screen until its exit has played.
 */
import type { FlowRunSnapshotDto } from '@velto/shared/protocol/flows';
import { Hint } from '@velto/ui';
import { AnimatePresence, motion, MotionConfig } from 'motion/react';
import { useTranslation } from 'react-i18next';
import { navigate, routes } from '../../../lib/navigate.ts';
import { countSettled } from './run-figures.ts';
import { RunIcon } from './run-status.tsx';

/**
 * With five runs, the first two get a pill and the last one counts 3.
 */
const MAX_PILLS = 2;
const PILL = 'bg-popover ring-line-strong flex h-6 min-w-0 items-center gap-1.5 rounded-full px-2.5 text-sm ring-1';
const chipSpring = { type: 'spring', stiffness: 400, damping: 30, mass: 0.8 } as const;
const AWAY = { opacity: 0, scale: 0.9 };
/**
 * `position` lets a pill slide to its new place without being stretched when its width changes.
 */
const MOVES = { layout: 'position', initial: AWAY, animate: { opacity: 1, scale: 1 }, exit: AWAY } as const;

interface RunPillsProps {
  runs: FlowRunSnapshotDto[];
  /** Pills that were there before the chat was opened make no entrance. */
  animatesFirst: boolean;
}

/**
 * The count appears only once there are steps: two settled out of five read 2/5.
 */
function RunPill({ run }: { run: FlowRunSnapshotDto }) {
  const { t } = useTranslation();
  return (
    <Hint label={t('flows.run.chipOpen')}>
      <button type="button" className={PILL} onClick={() => navigate(routes.view.flowRun(run.slug, run.runId))}>
        <RunIcon status={run.status} />
        <span className="max-w-40 truncate">{run.title ?? run.slug}</span>
        {run.steps.length > 0 && (
          <span className="text-muted tabular">
            {countSettled(run)}/{run.steps.length}
          </span>
        )}
      </button>
    </Hint>
  );
}

/**
 * `popLayout` takes a leaving pill out of the flow, which needs the `relative` on the row. The row
 * hides itself only when it is truly empty, so after the last exit.
 */
export function RunPills({ runs, animatesFirst }: RunPillsProps) {
  const { t } = useTranslation();
  return (
    <MotionConfig transition={chipSpring} reducedMotion="user">
      <div className="relative flex h-8 items-center gap-1.5 empty:hidden">
        <AnimatePresence mode="popLayout" initial={animatesFirst}>
          {runs.slice(0, MAX_PILLS).map((run) => (
            <motion.div key={run.runId} className="flex min-w-0" {...MOVES}>
              <RunPill run={run} />
            </motion.div>
          ))}
          {runs.length > MAX_PILLS && (
            <motion.div key="more" className="shrink-0" {...MOVES}>
              <span className={PILL}>{t('flows.run.chipMore', { count: runs.length - MAX_PILLS })}</span>
            </motion.div>
          )}
        </AnimatePresence>
      </div>
    </MotionConfig>
  );
}
