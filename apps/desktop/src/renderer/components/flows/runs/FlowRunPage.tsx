/*
 * Draws the page of one run: its state and controls, what went wrong, the result, the values, the
 * steps and the verdicts. FlowRunPage gets the run from useFlowRun and mounts RunContent only once
 * there is one. The run's snapshot feeds most of the sections, while the params and the step
 * outputs come from a second call that is made again as steps settle. A click on a step's
 * transcript button sets the open step, which brings up the drawer.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import type { AcceptanceResult, FlowRunSnapshotDto } from '@velto/shared/protocol/flows';
import { stringifyValue, type Values } from '@velto/shared/tasks/refs';
import { Spinner } from '@velto/ui';
import { Pause, Play, RotateCw, Square, type LucideIcon } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useFlowTitle } from '../../../atoms/entities/flows.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useAnswer } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import type { PageProps } from '../../../lib/navigation/page-id.ts';
import { takeFirstClick } from '../../../lib/take-first-click.ts';
import { countSettled, formatRunFigures, formatStart, isUnderWay } from '../../entities/flows/run-figures.ts';
import { RunIcon, StatusChip } from '../../entities/flows/run-status.tsx';
import { Info_Alert, Info_Badge, Info_Page, Info_Section, Info_Table } from '../../info/index.ts';
import { Button } from '../../ui/button.tsx';
import { FlowStepTranscriptDrawer } from './FlowStepTranscriptDrawer.tsx';
import { RunStep, RunText } from './RunStep.tsx';
import { useFlowRun, type RunControl } from './use-flow-run.ts';

/**
 * What useFlowRun returns, but with a run that is surely there, so the parts below need no check
 * for a missing one.
 */
type OpenRun = ReturnType<typeof useFlowRun> & { run: FlowRunSnapshotDto };

/**
 * Pause is offered while the run is running, resume when it is paused or interrupted. Stop and
 * rerun exclude each other: isUnderWay decides which of them is shown.
 */
function Headline({ run, pendingControl, control, rerun }: OpenRun) {
  const { t } = useTranslation();
  // Only the button whose control is pending is disabled and spins. It is freed when the run's
  // status changes or the call fails, so a call that succeeds does not free it by itself.
  const button = (name: RunControl, Icon: LucideIcon, label: string) => (
    <Button variant="outline" size="sm" disabled={pendingControl === name} onClick={() => control(name)}>
      {pendingControl === name ? <Spinner /> : <Icon />}
      {label}
    </Button>
  );
  // takeFirstClick is bound to the capture phase, so it gets a click before the button under the
  // pointer does.
  return (
    <div className="flex flex-wrap items-center gap-2" onClickCapture={takeFirstClick}>
      <StatusChip status={run.status} />
      <span className="text-muted tabular min-w-40 flex-1">
        {[formatStart(run), formatRunFigures(run)].filter(Boolean).join(' · ')}
      </span>
      {run.status === 'running' && button('pauseFlow', Pause, t('flows.run.pause'))}
      {(run.status === 'paused' || run.status === 'interrupted') && button('resumeFlow', Play, t('flows.run.resume'))}
      {isUnderWay(run) ? (
        button('stopFlow', Square, t('flows.run.stop'))
      ) : (
        <Button variant="outline" size="sm" onClick={() => void rerun()}>
          <RotateCw />
          {t('flows.run.rerun')}
        </Button>
      )}
    </div>
  );
}

/**
 * Without values there is no section at all, not even its title. The default covers a run that has
 * no outputs and params that have not been read yet.
 */
function ValueSection({ title, values = {} }: { title: string; values?: Values }) {
  if (Object.keys(values).length === 0) return null;
  return (
    <Info_Section title={title}>
      <Info_Table>
        {Object.entries(values).map(([name, value]) => (
          <Info_Table.Row key={name} label={name} className="whitespace-break-spaces" value={stringifyValue(value)} />
        ))}
      </Info_Table>
    </Info_Section>
  );
}

/**
 * The score is compared with undefined, so a score of 0 still shows its 0/100 badge. The colour
 * follows met and not the score.
 */
function Verdict({ criterion, met, score, note }: AcceptanceResult) {
  return (
    <div className="px-4 py-2.5">
      <div className="flex items-center gap-2.5">
        <RunIcon status={met ? 'done' : 'failed'} />
        <span className="min-w-0 flex-1">{criterion}</span>
        {score !== undefined && <Info_Badge color={met ? 'success' : 'destructive'}>{score}/100</Info_Badge>}
      </div>
      {note && <p className="text-muted pl-6 text-sm">{note}</p>}
    </div>
  );
}

/**
 * Everything here is derived again from the latest snapshot. The only state of its own is the id
 * of the step whose transcript is open.
 */
function RunContent(props: OpenRun) {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const { slug, runId, status, steps, failure, said, input, resultText, closing, outputs, acceptance = [] } = props.run;
  const settled = countSettled(props.run);
  // The snapshot has no params or step outputs, so they are asked for here. The count of settled
  // steps is the key: when it goes from 2 to 3, the results are read again and bring the output of
  // the third step.
  const results = useAnswer(() => desktopApi().getFlowRunResults(activeWorkspaceId, slug, runId), settled);
  // Holds the id and not the step, so the drawer gets its title and session from the newest
  // snapshot.
  const [openId, setOpenId] = useState<string>();
  const opened = steps.find(({ id }) => id === openId);
  // RunStep takes undefined for a done step as a sign to stream its session instead. The empty
  // string during loading prevents that, so opening an old run does not load the session of each
  // done step. Once the results are in, undefined means that none is stored for this step.
  const outputOf = (stepId: string) =>
    results.isLoading ? '' : results.value?.steps.find(({ id }) => id === stepId)?.output;
  // The result text has no session of its own and is drawn with that of the last step that has
  // one. With sessions on the first and second of three steps, that is the second. The drawer
  // needs a session too, so a step without one opens nothing.
  return (
    <Info_Page.Content>
      <Headline {...props} />
      {failure && (
        <Info_Alert variant="error">
          {translateEngineText(failure, said)}
          {/* Only a used-up budget pauses a run by itself. */}
          {status === 'paused' && <p>{t('flows.run.raiseBudget', { file: `flows/${slug}/flow.yaml` })}</p>}
        </Info_Alert>
      )}
      {resultText && (
        <Info_Section title={t('flows.editor.sectionResult')}>
          <div className="px-4 py-3">
            <RunText text={resultText} sessionId={steps.findLast(({ sessionId }) => sessionId)?.sessionId} />
          </div>
        </Info_Section>
      )}
      <ValueSection title={t('flows.labelOutputs')} values={outputs} />
      {input && (
        <Info_Section title={t('flows.run.inputLabel')}>
          <p className="px-4 py-3 wrap-anywhere whitespace-break-spaces">{input}</p>
        </Info_Section>
      )}
      <ValueSection title={t('flows.labelParams')} values={results.value?.params} />
      <Info_Section
        title={t('flows.labelSteps')}
        actions={
          <span className="text-muted tabular mt-1.5 block pr-1">
            {settled}/{steps.length}
          </span>
        }
      >
        <ol className="divide-line divide-y">
          {steps.map((step) => (
            <RunStep key={step.id} step={step} output={outputOf(step.id)} onOpenTranscript={() => setOpenId(step.id)} />
          ))}
        </ol>
      </Info_Section>
      {closing && (
        <Info_Alert role="status" icon={<Spinner />}>
          {t(`flows.run.closing.${closing}`)}
        </Info_Alert>
      )}
      {acceptance.length > 0 && (
        <Info_Section title={t('flows.editor.sectionAcceptance')}>
          {acceptance.map((verdict, index) => (
            <Verdict key={index} {...verdict} />
          ))}
        </Info_Section>
      )}
      {opened?.sessionId && (
        <FlowStepTranscriptDrawer
          sessionId={opened.sessionId}
          stepTitle={opened.title}
          onClose={() => setOpenId(undefined)}
        />
      )}
    </Info_Page.Content>
  );
}

export function FlowRunPage({ flowSlug, runId }: PageProps<'flow-run'>) {
  const { t } = useTranslation();
  // Pushed snapshots replace the stored run as they come in, so this page and all below it render
  // again with each of them.
  const state = useFlowRun(useAppShellContext().activeWorkspaceId, flowSlug, runId);
  const title = useFlowTitle(flowSlug);
  const { run } = state;
  // The text for a missing run is passed while the run is still loading too, so Info_Page has to
  // let loading and error go first. In RunContent the run comes after the spread, so that the
  // checked value replaces the optional one.
  return (
    <Info_Page loading={state.isLoading} error={state.error} empty={run ? undefined : t('flows.run.notFound')}>
      <Info_Page.Header title={title} />
      {run && <RunContent {...state} run={run} />}
    </Info_Page>
  );
}
