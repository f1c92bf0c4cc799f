import { memo, useMemo } from 'react';
import { MemoizedMarkdown } from '../markdown/Markdown.tsx';
import { groupByParent, toBlocks } from './activity-groups.ts';
import { ActivitySteps } from './ActivitySteps.tsx';
import { inDisplayMode, type DisplayMode } from './display-mode.ts';
import { PlanCard } from './PlanCard.tsx';
import { TurnFooter } from './TurnFooter.tsx';
import type { ActivityItem, TurnResponse } from './turns.ts';

export interface TurnCardProps {
  activities: ActivityItem[];
  response?: TurnResponse;
  /** What the turn is about. The steps show it to the eye; a screen reader hears it on entering the turn. */
  intent?: string;
  isComplete: boolean;
  /** The newest answer: a plan can only be accepted there. */
  isLastResponse?: boolean;
  isExpanded?: boolean;
  /** A call of a source goes by its title; "informative" names only the source, "detailed" the tool and its input. */
  displayMode?: DisplayMode;
  expandedActivityGroups: ReadonlySet<string>;
  onExpandedActivityGroupsChange: (groups: Set<string>) => void;
  onOpenFile?: (path: string) => void;
  onOpenUrl?: (url: string) => void;
  onOpenActivityDetails?: (activity: ActivityItem) => void;
  onOpenMultiFileDiff?: () => void;
  onOpenDetails?: () => void;
  onPopOut?: (text: string, messageId: string) => void;
  onBranch?: (messageId: string, options?: { newPanel?: boolean }) => void;
  onShareBlock?: (messageIds: string[]) => void;
  onAcceptPlan?: () => void;
  onAcceptPlanWithCompact?: () => void;
  compactMode?: boolean;
}

/** What the agent did and said in answer to one message, in the order in which it happened. */
export const TurnCard = memo(function TurnCard(props: TurnCardProps) {
  const { response, intent, isComplete, expandedActivityGroups, displayMode, isExpanded = false } = props;
  const activities = useMemo(
    () => (displayMode ? props.activities.map((activity) => inDisplayMode(activity, displayMode)) : props.activities),
    [props.activities, displayMode],
  );
  const blocks = useMemo(() => toBlocks(activities), [activities]);
  const stepsByParent = useMemo(() => groupByParent(activities), [activities]);
  const toggleGroup = (key: string) => {
    const groups = new Set(expandedActivityGroups);
    if (!groups.delete(key)) groups.add(key);
    props.onExpandedActivityGroupsChange(groups);
  };
  const text = { onUrlClick: props.onOpenUrl, onFileClick: props.onOpenFile };
  return (
    <div role={intent ? 'group' : undefined} aria-label={intent} className="group/turn">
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
        <div
          key={`text-${blocks.length}`}
          data-search-root="response"
          data-message-id={isComplete ? response.messageId : undefined}
        >
          <MemoizedMarkdown isStreaming={response.isStreaming} {...text}>
            {response.text}
          </MemoizedMarkdown>
        </div>
      )}
      {response?.isPlan && (
        <PlanCard
          text={response.text}
          messageId={response.messageId}
          canAccept={isComplete && props.isLastResponse === true}
          onAccept={props.onAcceptPlan}
          onAcceptWithCompact={props.onAcceptPlanWithCompact}
          {...text}
        />
      )}
      {isComplete && <TurnFooter {...props} />}
    </div>
  );
});
