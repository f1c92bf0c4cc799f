import { memo, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../cn.ts';
import { CopyButton } from '../markdown/CopyButton.tsx';
import { MemoizedMarkdown } from '../markdown/Markdown.tsx';
import { groupByParent, toBlocks } from './activity-groups.ts';
import { ActivitySteps } from './ActivitySteps.tsx';
import { collectFileChangesFromActivities } from './file-change.ts';
import { countChangedLines } from './line-counts.ts';
import { PlanCard } from './PlanCard.tsx';
import type { ActivityItem, TurnResponse } from './turns.ts';

export interface TurnCardProps {
  activities: ActivityItem[];
  response?: TurnResponse;
  isComplete: boolean;
  /** The newest answer: a plan can only be accepted there. */
  isLastResponse?: boolean;
  isExpanded?: boolean;
  expandedActivityGroups: ReadonlySet<string>;
  onExpandedActivityGroupsChange: (groups: Set<string>) => void;
  onOpenFile?: (path: string) => void;
  onOpenUrl?: (url: string) => void;
  onOpenActivityDetails?: (activity: ActivityItem) => void;
  onOpenMultiFileDiff?: () => void;
  onAcceptPlan?: () => void;
  onAcceptPlanWithCompact?: () => void;
  compactMode?: boolean;
}

function ChangesButton({ activities, onOpen }: { activities: ActivityItem[]; onOpen?: () => void }) {
  const { t } = useTranslation();
  const { files, added, removed } = useMemo(
    () => countChangedLines(collectFileChangesFromActivities(activities)),
    [activities],
  );
  if (files === 0) return null;
  return (
    <button
      type="button"
      className="text-muted hover:bg-fill-2 ring-line tabular flex h-6 items-center gap-2 rounded-sm px-2 text-sm ring-1 ring-inset"
      onClick={onOpen}
    >
      {t('turn.filesChanged', { count: files })}
      {added > 0 && <span className="text-success-ink">+{added}</span>}
      {removed > 0 && <span className="text-destructive-ink">−{removed}</span>}
    </button>
  );
}

/** What the agent did and said in answer to one message, in the order in which it happened. */
export const TurnCard = memo(function TurnCard(props: TurnCardProps) {
  const { activities, response, isComplete, expandedActivityGroups, isExpanded = false } = props;
  const blocks = useMemo(() => toBlocks(activities), [activities]);
  const stepsByParent = useMemo(() => groupByParent(activities), [activities]);
  const toggleGroup = (key: string) => {
    const groups = new Set(expandedActivityGroups);
    if (!groups.delete(key)) groups.add(key);
    props.onExpandedActivityGroupsChange(groups);
  };
  const text = { onUrlClick: props.onOpenUrl, onFileClick: props.onOpenFile };
  return (
    <div className="group/turn">
      {blocks.map((block) =>
        block.type === 'text' ? (
          <MemoizedMarkdown key={block.key} {...text}>
            {block.activity.content ?? ''}
          </MemoizedMarkdown>
        ) : (
          <ActivitySteps
            key={block.key}
            activities={block.activities}
            stepsByParent={stepsByParent}
            isExpanded={isExpanded || expandedActivityGroups.has(block.key)}
            onToggle={() => toggleGroup(block.key)}
            onOpen={props.onOpenActivityDetails}
          />
        ),
      )}
      {response && !response.isPlan && (
        // The key it keeps if a tool call follows and the text becomes one of the blocks above.
        <div key={`text-${blocks.length}`} data-search-root="response">
          <MemoizedMarkdown isStreaming={response.isStreaming} {...text}>
            {response.text}
          </MemoizedMarkdown>
        </div>
      )}
      {response?.isPlan && (
        <PlanCard
          text={response.text}
          canAccept={isComplete && props.isLastResponse === true}
          onAccept={props.onAcceptPlan}
          onAcceptWithCompact={props.onAcceptPlanWithCompact}
          {...text}
        />
      )}
      {isComplete && (
        <div className={cn('mt-2 flex h-7 items-center gap-1', props.compactMode && 'mt-1')} data-search-exclude="true">
          <ChangesButton activities={activities} onOpen={props.onOpenMultiFileDiff} />
          {response && !response.isPlan && (
            <CopyButton
              text={response.text}
              className={cn(
                'opacity-0 group-focus-within/turn:opacity-100 group-hover/turn:opacity-100',
                props.isLastResponse && 'opacity-100',
                'first:-ml-1.5',
              )}
            />
          )}
        </div>
      )}
    </div>
  );
});
