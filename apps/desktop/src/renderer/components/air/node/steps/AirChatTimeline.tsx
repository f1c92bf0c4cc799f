/*
 * Turns a flat list of activities into a tree of steps under a header that can fold. The timeline
 * keeps the steps without a parent as its top level and groups the rest by parent, and each step
 * then looks up its own children in that map and renders itself again for them. The header's open
 * state belongs to the timeline, while each step holds its own state for its details. Prices come
 * from the optional `toolCost`, which is handed down unchanged through every level.
 */
import { cn, escapeToLine, groupByParent, type ActivityItem } from '@velto/ui';
import { ChevronRight, Users } from 'lucide-react';
import { memo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { CONTROL_MARKS } from '../control-marks.ts';
import { fmtCost, fmtElapsed } from '../usage/format.ts';
import { isSubagent } from './step-label.ts';
import { hasDetail, StepDetail } from './StepDetail.tsx';
import { Pulse, StepIcon, StepLine } from './StepLine.tsx';

/**
 * Compared with "more than": a finished run of four top-level steps stays open, one of five folds
 * to its header.
 */
const FOLD_WHEN_DONE_OVER = 4;
const MARKER = 'bg-paper ring-line relative grid size-5 shrink-0 place-items-center rounded-full ring-1 [&>svg]:size-3';
const ROW = 'flex h-7 w-full items-center gap-2 text-left';

export interface AirChatTimelineProps {
  /**
   * Flat and in time order: children name their parent in `parentId`, and the last entry is taken
   * as the latest.
   */
  activities: ActivityItem[];
  running: boolean;
  /** The price of one call, in dollars. Must stay the same function. */
  toolCost?: (toolName: string) => number;
  className?: string;
}

interface StepProps extends Pick<AirChatTimelineProps, 'toolCost'> {
  step: ActivityItem;
  /**
   * Built once per timeline render and shared by all levels, so nested steps don't have to search
   * the list again.
   */
  byParent: ReadonlyMap<string, ActivityItem[]>;
}

const Chevron = ({ isOpen }: { isOpen: boolean }) => (
  <ChevronRight aria-hidden className={cn('text-ghost size-3 shrink-0 transition-transform', isOpen && 'rotate-90')} />
);

function Figures({ step, toolCost }: Omit<StepProps, 'byParent'>) {
  const { t } = useTranslation();
  const { toolName, workflowId, agentsCompleted = 0, status, elapsedSeconds } = step;
  // Falls back to 0 when there is no tool name, no price function or no price, and the figure is
  // then left out. With no figures at all the span is empty and hides itself, so it takes no gap
  // in the row.
  const price = (toolName && toolCost?.(toolName)) || 0;
  return (
    <span className="text-faint tabular flex shrink-0 items-center gap-2 text-xs empty:hidden">
      {workflowId && agentsCompleted > 0 && (
        <span title={t('chat.workflowAgentsDone', { number: agentsCompleted })} className="flex items-center gap-1">
          <Users aria-hidden className="size-3" />
          {agentsCompleted}
        </span>
      )}
      {status === 'running' && fmtElapsed(elapsedSeconds)}
      {price > 0 && <span title={t('air.timeline.price', { cost: fmtCost(price) })}>{fmtCost(price)}</span>}
    </span>
  );
}

function Step({ step, byParent, toolCost }: StepProps) {
  const [isOpen, setOpen] = useState(false);
  // Children are found by this step's `toolUseId`, not by its `id`, which serves only as the React
  // key.
  const nested = byParent.get(step.toolUseId ?? '');
  // Shared by both forms of the row: a button when there is something to unfold, a plain div
  // otherwise, so that steps without details offer no click.
  const line = (
    <>
      <span className={cn(MARKER, step.parentId && 'scale-85')}>
        <StepIcon step={step} />
      </span>
      <StepLine step={step} />
      <Figures step={step} toolCost={toolCost} />
    </>
  );
  return (
    // Each step draws the spine down to the next, so it ends at the last marker whatever is open.
    <li className="before:bg-line-strong relative before:absolute before:top-3.5 before:left-[9.5px] before:h-full before:w-px last:before:hidden">
      {hasDetail(step) ? (
        <button
          type="button"
          {...CONTROL_MARKS}
          aria-expanded={isOpen}
          className={cn(ROW, 'hover:*:text-foreground rounded-sm')}
          onClick={() => setOpen(!isOpen)}
        >
          {line}
          <Chevron isOpen={isOpen} />
        </button>
      ) : (
        <div className={ROW}>{line}</div>
      )}
      <div className="text-faint flex flex-wrap gap-1 pb-1 pl-7 text-xs empty:hidden">
        {step.agentTypesCompleted?.map((type, index) => (
          <span key={index} className="bg-fill-2 rounded-sm px-1.5">
            {escapeToLine(type)}
          </span>
        ))}
      </div>
      {isOpen && <StepDetail step={step} />}
      {nested && (
        <ol className="pl-7">
          {nested.map((child) => (
            <Step key={child.id} step={child} byParent={byParent} toolCost={toolCost} />
          ))}
        </ol>
      )}
    </li>
  );
}

/** What a block did on the way to its answer, in the order in which it happened. */
export const AirChatTimeline = memo(function AirChatTimeline(props: AirChatTimelineProps) {
  const { activities, running, toolCost, className } = props;
  const { t } = useTranslation();
  // Survives the end of a run. The header button is disabled while the list can't fold, so the
  // state can change only once folding is possible.
  const [isOpen, setOpen] = useState(false);
  // Only top-level steps count towards the header's number and the folding limit: two steps with
  // ten children between them read as two and stay open.
  const steps = activities.filter(({ parentId }) => !parentId);
  // The second choice covers a list that holds nothing but children, so that the header still
  // shows. Only an empty list gives null.
  const latest = steps.at(-1) ?? activities.at(-1);
  if (!latest) return null;
  // A running block is never foldable, so its steps stay in view until it ends. A long one then
  // folds by itself, unless it had been opened before.
  const isFoldable = !running && steps.length > FOLD_WHEN_DONE_OVER;
  const isExpanded = !isFoldable || isOpen;
  // Counts top-level subagents only; one started by another subagent is not added to the badge.
  const subagents = steps.filter((step) => isSubagent(step) && step.status === 'running').length;
  const byParent = groupByParent(activities);
  return (
    <div className={className}>
      <button
        type="button"
        {...CONTROL_MARKS}
        aria-expanded={isExpanded}
        disabled={!isFoldable}
        className={cn(ROW, 'text-faint rounded-sm text-sm')}
        onClick={() => setOpen(!isOpen)}
      >
        <span className="grid w-5 shrink-0 place-items-center">
          <Chevron isOpen={isExpanded} />
        </span>
        <span className="shrink-0 font-medium">
          {running ? t('air.block.thinking') : t('air.block.steps', { count: steps.length })}
        </span>
        {running && subagents > 0 && (
          <span className="bg-accent/10 text-accent-ink rounded-full px-2 text-xs">
            {t('air.block.subagentsRunning', { n: subagents })}
          </span>
        )}
        {!isExpanded && '·'}
        {!isExpanded && <StepLine step={latest} />}
      </button>
      {isExpanded && (
        <ol>
          {steps.map((step) => (
            <Step key={step.id} step={step} byParent={byParent} toolCost={toolCost} />
          ))}
          {running && (
            <li className={cn(ROW, 'text-faint')}>
              <span className={MARKER}>
                <Pulse />
              </span>
              {t('air.block.thinking')}
            </li>
          )}
        </ol>
      )}
    </div>
  );
});
