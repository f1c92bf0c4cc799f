/*
 * Shows the latest run of a task in two sizes: a short overview of what needs a person, and a full
 * panel with criteria, verdicts and the output of the nodes. Both read the run through useTaskRun
 * and hand the same object to RunControls, which draws the error, the buttons and the open
 * approvals. An action or an answered gate ends in that object's reload, so the view follows the
 * server's answer and keeps no state of its own.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import type { TaskNodeResultDto, TaskResultsDto } from '@velto/shared/protocol/tasks';
import { cn } from '@velto/ui';
import { CircleCheck, CircleSlash, CircleX, Pause, Play, Square } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { stepsOf } from '../../../atoms/board.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { takeFirstClick } from '../../../lib/take-first-click.ts';
import { AgentText } from '../../chat/AgentText.tsx';
import { Button } from '../../ui/button.tsx';
import { Empty, EmptyDescription, EmptyMedia } from '../../ui/display/empty.tsx';
import { LoadingIndicator } from '../../ui/display/loading-indicator.tsx';
import { showFailure } from '../../ui/show-failure.ts';
import { ApprovalCard } from './ApprovalCard.tsx';
import { StatePill, TONES } from './state-pills.tsx';
import { useTaskRun, type TaskAddress, type TaskRun } from './use-task-run.ts';

/**
 * Both verdict views destructure an entry without a check, so a new kind of result needs an entry
 * here first.
 */
const VERDICTS = {
  pass: { Icon: CircleCheck, tone: TONES.good, labelKey: 'tasks.verdictPass' },
  fail: { Icon: CircleX, tone: TONES.bad, labelKey: 'tasks.verdictFail' },
  unparsed: { Icon: CircleSlash, tone: TONES.neutral, labelKey: 'tasks.verdictUnparsed' },
};

/** A server of before tells only how a run has ended. */
const statusOf = ({ results }: TaskRun): string => results?.run?.status ?? results?.runStatus ?? 'interrupted';

interface RunProps extends TaskAddress {
  onOpenSession?: (sessionId: string) => void;
}

function RunControls({ workspaceId, slug, sessionId, run, onOpenSession }: RunProps & { run: TaskRun }) {
  const { t } = useTranslation();
  // Until results arrive there is no runId, which hides the whole group of buttons and the
  // approval cards.
  const { runId, pendingApprovals = [], run: snapshot } = run.results ?? {};
  const status = statusOf(run);
  // A missing budget counts as Infinity and missing use as 0, so the notice about a spent budget
  // cannot show without a known limit.
  const { tokensUsed: used = 0, tokenBudget: limit = Infinity } = snapshot ?? {};
  // Success reloads the run. A failure is only reported, and the view stays as it was.
  const button = (icon: ReactNode, label: string, act: () => Promise<unknown>) => (
    <Button variant="outline" size="sm" onClick={() => void act().then(run.reload, showFailure)}>
      {icon}
      {label}
    </Button>
  );
  // The check of runId also narrows its type for the call inside the closure.
  const control = (call: 'pauseTask' | 'resumeTask' | 'stopTask', icon: ReactNode, label: string) =>
    runId && button(icon, label, () => desktopApi()[call](workspaceId, slug, runId));
  // Resume needs every open gate to carry a plan, which also holds for an empty list; rerun needs
  // no open gate at all. An interrupted run without gates thus offers both, with one plan gate
  // only resume, and with one plain gate neither. The gate's index is passed as place, so a card
  // learns when it has moved up.
  return (
    <>
      {run.error && (
        <p role="alert" className="text-destructive-ink">
          {run.error}{' '}
          <Button variant="link" size="sm" onClick={run.reload}>
            {t('common.retry')}
          </Button>
        </p>
      )}
      {runId && (
        <div
          role="group"
          aria-label={t('tasks.latestRun')}
          className="flex min-h-[30px] flex-wrap items-center gap-2"
          onClickCapture={takeFirstClick}
        >
          <span className="font-semibold">{t('tasks.latestRun')}</span>
          <span className="mr-auto flex">
            <StatePill state={status} />
          </span>
          {status === 'running' && control('pauseTask', <Pause />, t('tasks.pause'))}
          {['paused', 'interrupted'].includes(status) &&
            pendingApprovals.every(({ plan }) => plan) &&
            control('resumeTask', <Play />, t('tasks.resume'))}
          {['running', 'paused', 'verifying'].includes(status) && control('stopTask', <Square />, t('tasks.stop'))}
          {['failed', 'stopped', 'interrupted'].includes(status) &&
            pendingApprovals.length === 0 &&
            button(<Play />, t('flows.run.rerun'), () =>
              desktopApi().runTask(workspaceId, { slug, orchestratorSessionId: sessionId }),
            )}
        </div>
      )}
      {status === 'paused' && used >= limit && (
        <p className="wrap-anywhere">
          {t('engine.runs.tokenBudget', { used, limit })}
          <br />
          {t('flows.run.raiseBudget', { file: `tasks/${slug}/task.yaml` })}
        </p>
      )}
      {runId &&
        pendingApprovals.map((gate, place) => (
          <ApprovalCard
            key={gate.nodeId}
            {...{ gate, place, workspaceId, slug, runId, onOpenSession }}
            onDecided={run.reload}
          />
        ))}
    </>
  );
}

/** What needs a person: the run's controls, its open approvals, and why it or a step of it has failed. */
export function RunOverview(props: RunProps) {
  const run = useTaskRun(props);
  // Node failures are listed whatever the run's status is, unlike the verdict, which has to pass
  // the test below.
  const { results } = run;
  // Also while the steps run again: a second request to approve one would look as if the first answer were lost.
  const isJudged = statusOf(run) === 'failed' || results?.verdict?.result === 'fail';
  return (
    <>
      <RunControls {...props} run={run} />
      {results && isJudged && <LatestVerdict results={results} />}
      {results?.nodes.map(
        ({ id, title, failure, said }) =>
          failure && (
            <p key={id} className="bg-destructive/8 text-destructive-ink rounded-lg px-3 py-2 wrap-anywhere">
              <b className="font-semibold">{title}</b> {translateEngineText(failure, said)}
            </p>
          ),
      )}
    </>
  );
}

/**
 * The heading is a node rather than a string, so that a card can put a state pill and a button
 * beside its title.
 */
const Box = ({ heading, children }: { heading: ReactNode; children: ReactNode }) => (
  <section className="ring-line flex flex-col gap-1.5 rounded-lg p-3 wrap-anywhere ring-1 ring-inset">
    <div className="flex items-center gap-2 font-semibold">{heading}</div>
    {children}
  </section>
);

function LatestVerdict({ results: { verdict, repair } }: { results: TaskResultsDto }) {
  const { t } = useTranslation();
  if (!verdict) return null;
  // The icon, tone and label come from one entry, so they cannot disagree about the result.
  const { Icon, tone, labelKey } = VERDICTS[verdict.result];
  // The verdict that ends a run counts too, though no repair followed it.
  const repairs = repair && { used: Math.min(repair.used, repair.max), max: repair.max };
  // The attempts used are capped at the maximum: with used 3 and max 2 the label gets 2 and 2, not
  // 3 and 2. Without repair data the counter is left out.
  return (
    <section className={cn('flex flex-col gap-1 rounded-lg p-3 wrap-anywhere', tone)}>
      <h3 className="flex items-center gap-2 font-semibold">
        <Icon className="size-4" />
        {t(labelKey)}
        {repairs && <span className="ml-auto text-xs font-normal">{t('tasks.repairAttempt', repairs)}</span>}
      </h3>
      {verdict.reason && <p>{verdict.reason}</p>}
      {verdict.nodes && <p>{t('tasks.repairNodes', { nodes: verdict.nodes.join(', ') })}</p>}
    </section>
  );
}

function VerdictHistory({ verdicts = [] }: TaskResultsDto) {
  const { t } = useTranslation();
  // A single verdict makes no history, so the box begins with the second one.
  if (verdicts.length < 2) return null;
  return (
    <Box heading={t('tasks.verdictHistory')}>
      {verdicts.map(({ result, reason }, index) => {
        // A verdict without a reason falls back to the label of its result, so the row is not left
        // with an icon alone.
        const { Icon, labelKey } = VERDICTS[result];
        return (
          <p key={index} className="text-muted flex items-center gap-2">
            <Icon className="size-3.5 shrink-0" />
            {reason ?? t(labelKey)}
          </p>
        );
      })}
    </Box>
  );
}

/**
 * The state is widened to a plain string because ResultsPanel may replace it with a step's state
 * or with "waiting".
 */
type NodeResult = Omit<TaskNodeResultDto, 'state'> & { state: string };

function NodeCard({ node, onOpenSession }: { node: NodeResult; onOpenSession?: (sessionId: string) => void }) {
  const { t } = useTranslation();
  const { title, state, sessionId, output, failure, said } = node;
  const heading = (
    <>
      <h3 className="truncate">{title}</h3>
      <StatePill state={state} />
      {sessionId && onOpenSession && (
        <Button variant="ghost" size="sm" className="-my-1 ml-auto" onClick={() => onOpenSession(sessionId)}>
          {t('tasks.openSession')}
        </Button>
      )}
    </>
  );
  // Failure and output can appear together. The placeholder for no output shows only when both are
  // absent, since a failure already explains the gap.
  return (
    <Box heading={heading}>
      {failure && <p className="text-destructive-ink">{translateEngineText(failure, said)}</p>}
      {output ? (
        <div className="max-h-72 overflow-y-auto">
          <AgentText text={output} sessionId={sessionId} />
        </div>
      ) : (
        !failure && <p className="text-faint">{t('tasks.noOutput')}</p>
      )}
    </Box>
  );
}

export function ResultsPanel({ onOpenSession, ...address }: RunProps) {
  const { t } = useTranslation();
  const run = useTaskRun(address);
  const { results, error } = run;
  // The order of these two exits matters: no answer yet means loading, an answer without a run
  // means empty. An error passes both, even with no results, so that RunControls below can show it
  // with its retry button.
  if (!results && !error) return <LoadingIndicator className="flex-1" />;
  if (!results?.runId && !error) {
    return (
      <Empty>
        <EmptyMedia variant="icon">
          <CircleSlash />
        </EmptyMedia>
        <EmptyDescription>{t('tasks.resultsEmpty')}</EmptyDescription>
      </Empty>
    );
  }
  // Without a run snapshot the list is empty, and each node keeps the state the results give it.
  const steps = results?.run ? stepsOf(results.run) : [];
  // The results know how a node ended, but not that it is at work.
  const nodes = results?.nodes.map((node) => {
    const step = steps.find(({ id }) => id === node.id);
    // A step that awaits approval shows as "waiting" whatever its own state is. Otherwise the
    // step's state wins over the node's: a node stored as "pending" whose step is "running" shows
    // as running.
    return { ...node, state: step?.awaitingApproval ? 'waiting' : (step?.state ?? node.state) };
  });
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <div className="mx-auto flex max-w-3xl flex-col gap-3 p-4">
        <RunControls {...address} run={run} onOpenSession={onOpenSession} />
        {results?.acceptanceCriteria && (
          <Box heading={t('tasks.acceptanceCriteria')}>
            <p className="text-muted whitespace-break-spaces">{results.acceptanceCriteria}</p>
          </Box>
        )}
        {results && <LatestVerdict results={results} />}
        {results && <VerdictHistory {...results} />}
        {nodes?.map((node) => (
          <NodeCard key={node.id} node={node} onOpenSession={onOpenSession} />
        ))}
      </div>
    </div>
  );
}
