/*
 * Shows up to two pills for the runs that runsWithPills picks for a session, plus a count of the
 * rest. The runs come from flowRunsAtom and are picked again when the atom changes or the local
 * clock ticks. useLeaving then hands back the pills to draw, with those on their way out marked,
 * and a click on a pill opens the run's page.
 */
import { Hint } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { flowRunsAtom } from '../../../atoms/entities/flows.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { useLeaving } from '../../../lib/use-leaving.ts';
import { countSettled, runsWithPills } from './run-figures.ts';
import { RunIcon } from './run-status.tsx';

/**
 * With five runs, two get a pill of their own and a last one counts the other 3.
 */
const MAX_PILLS = 2;
const TICK_MS = 10_000;
/**
 * Must not be shorter than the fade in PILL, or a leaving pill would vanish halfway through it.
 */
const LEAVE_MS = 150;
const PILL =
  'bg-popover ring-line-strong flex h-6 min-w-0 items-center gap-1.5 rounded-full px-2.5 text-sm ring-1 transition-[opacity,scale] starting:scale-90 starting:opacity-0 inert:scale-90 inert:opacity-0';

/** The runs that a chat started, above its input. */
export function FlowRunChips({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation();
  // Date.now is passed and not called, so React calls it for the first render only.
  const [now, setNow] = useState(Date.now);
  const runs = runsWithPills(Object.values(useAtomValue(flowRunsAtom)), sessionId, now);
  const pills = useLeaving(runs.slice(0, MAX_PILLS), ({ runId }) => runId, LEAVE_MS);
  const isShown = runs.length > 0;
  useEffect(() => {
    // The clock runs only while there are runs to show, and the cleanup stops it when the last one
    // goes or the chat closes.
    if (!isShown) return undefined;
    const timer = setInterval(() => setNow(Date.now()), TICK_MS);
    return () => clearInterval(timer);
  }, [isShown]);
  // Tests the pills and not the runs, since the last pill may still be fading out when no run is
  // left.
  if (pills.length === 0) return null;
  return (
    <div className="flex gap-1.5 py-1">
      {pills.map(({ item: run, isLeaving }) => (
        <Hint key={run.runId} label={t('flows.run.chipOpen')}>
          <button
            type="button"
            inert={isLeaving}
            className={PILL}
            onClick={() => navigate(routes.view.flowRun(run.slug, run.runId))}
          >
            <RunIcon status={run.status} />
            <code className="max-w-40 truncate">{run.slug}</code>
            {run.steps.length > 0 && (
              <span className="text-muted tabular">
                {countSettled(run)}/{run.steps.length}
              </span>
            )}
          </button>
        </Hint>
      ))}
      {runs.length > MAX_PILLS && (
        <span className={PILL}>{t('flows.run.chipMore', { count: runs.length - MAX_PILLS })}</span>
      )}
    </div>
  );
}
