/*
 * Draws one turn: blocks of text and tool calls, then the response as Markdown or as a plan, then
 * a footer once the turn is complete. The activities pass through `inDisplayMode` and are then
 * split two ways, into blocks by `toBlocks` and into sub-steps by `groupByParent`, which meet
 * again in `ActivitySteps`. Which groups are open is the parent's state; the card only proposes a
 * new set.
 */
import { memo, useMemo, type MouseEvent } from 'react';
import { GitBranch, ListTree, Code, Share } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { MemoizedMarkdown } from '../markdown/Markdown.tsx';
import { cn } from '../cn.ts';
import { CopyButton } from '../markdown/code/CopyButton.tsx';
import { IconButton } from '../widgets/IconButton.tsx';
import { groupByParent, toBlocks } from './activity-groups.ts';
import { ActivitySteps } from './ActivitySteps.tsx';
import { inDisplayMode, type DisplayMode } from './display-mode.ts';
import { PlanCard } from './PlanCard.tsx';
import type { ActivityItem, TurnResponse } from './turns.ts';
import { collectFileChangesFromActivities } from './file-change.ts';
import { countChangedLines } from './line-counts.ts';

export interface TurnCardProps {
  /**
   * Must be replaced rather than changed in place: the memoized card and the lists derived from it
   * compare by identity.
   */
  activities: ActivityItem[];
  /**
   * While it is absent, only the blocks are drawn, and the footer offers nothing that needs an
   * answer.
   */
  response?: TurnResponse;
  /** What the turn is about. The steps show it to the eye; a screen reader hears it, or else who speaks. */
  intent?: string;
  /**
   * Decides over the footer, over accepting a plan, and over whether the response carries its
   * message id in the page.
   */
  isComplete: boolean;
  /** The newest answer: a plan can only be accepted there. */
  isLastResponse?: boolean;
  isExpanded?: boolean;
  /** A call of a source goes by its title; "informative" names only the source, "detailed" the tool and its input. */
  displayMode?: DisplayMode;
  /**
   * Holds the keys that `toBlocks` gives its blocks, so a key has to stay the same while the turn
   * grows, or an open group would close.
   */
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
  /** As `PlanCard` has it. */
  switchesMode?: boolean;
  onAcceptPlan?: () => void;
  onAcceptPlanWithCompact?: () => void;
  /**
   * Only tightens the space above the footer.
   */
  compactMode?: boolean;
}

/** What the agent did and said in answer to one message, in the order in which it happened. */
export const TurnCard = memo(function TurnCard(props: TurnCardProps) {
  const { t } = useTranslation();
  const { response, intent, isComplete, expandedActivityGroups, displayMode, isExpanded = false } = props;
  // Without a mode the list itself is passed on, so its identity is kept. With one, the memo keeps
  // the mapped list from being rebuilt at each render, which would also rebuild everything derived
  // from it. The footer gets the unmapped activities from `props`.
  const activities = useMemo(
    () => (displayMode ? props.activities.map((activity) => inDisplayMode(activity, displayMode)) : props.activities),
    [props.activities, displayMode],
  );
  const blocks = useMemo(() => toBlocks(activities), [activities]);
  const stepsByParent = useMemo(() => groupByParent(activities), [activities]);
  const toggleGroup = (key: string) => {
    // A copy, since the set belongs to the parent, which would also not see a change if it got the
    // same object back.
    const groups = new Set(expandedActivityGroups);
    // `delete` returns false if the key was not there. From {a}, toggling a gives {}, and toggling
    // b gives {a, b}.
    if (!groups.delete(key)) groups.add(key);
    props.onExpandedActivityGroupsChange(groups);
  };
  // Spread into Markdown and `PlanCard`, so their memo compares the two handlers and not this
  // object, which is new at each render.
  const text = { onUrlClick: props.onOpenUrl, onFileClick: props.onOpenFile };
  return (
    <div role="group" aria-label={intent ?? t('chat.agent')} className="group/turn">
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
          switchesMode={props.switchesMode}
          onAccept={props.onAcceptPlan}
          onAcceptWithCompact={props.onAcceptPlanWithCompact}
          {...text}
        />
      )}
      {isComplete && <TurnFooter {...props} />}
    </div>
  );
});

function ChangesButton({ activities, onOpen }: { activities: ActivityItem[]; onOpen?: () => void }) {
  const { t } = useTranslation();
  // Counting goes through the changes of the whole turn, so it is repeated only for a new list of
  // activities.
  const { files, added, removed } = useMemo(
    () => countChangedLines(collectFileChangesFromActivities(activities)),
    [activities],
  );
  // Stands after the hooks, which must run in the same order at each render. With no button here,
  // the icons become the first child of the footer, and `first:-ml-1.5` moves them to its left
  // edge.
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

/** What can be done with a finished turn. */
function TurnFooter(props: TurnCardProps) {
  const { activities, response, onBranch, onShareBlock, onPopOut, onOpenDetails } = props;
  const { t } = useTranslation();
  // A plan is no answer: it can't be copied, branched or shared from here, as `PlanCard` has its
  // own copy button. Popping out uses `response` and so works for both.
  const answer = response?.isPlan ? undefined : response;
  // A plain click asks for a new panel, a click with Alt for none: `altKey` true gives `newPanel`
  // false.
  const branch = ({ altKey }: MouseEvent) => answer && onBranch?.(answer.messageId, { newPanel: !altKey });
  // The icons show on hover, on keyboard focus within the turn, on touch screens and for the last
  // response. Otherwise they are only transparent, so they keep their place and can still be
  // reached with the Tab key.
  return (
    <div className={cn('mt-2 flex h-7 items-center gap-1', props.compactMode && 'mt-1')} data-search-exclude="true">
      <ChangesButton activities={activities} onOpen={props.onOpenMultiFileDiff} />
      <div
        className={cn(
          'flex gap-0.5 first:-ml-1.5',
          'opacity-0 group-focus-within/turn:opacity-100 group-hover/turn:opacity-100 pointer-coarse:opacity-100',
          props.isLastResponse && 'opacity-100',
        )}
      >
        {answer && <CopyButton text={answer.text} />}
        {answer && onBranch && <IconButton data-once icon={<GitBranch />} label={t('turn.branch')} onClick={branch} />}
        {answer && onShareBlock && (
          <IconButton icon={<Share />} label={t('turn.share')} onClick={() => onShareBlock([answer.messageId])} />
        )}
        {response && onPopOut && (
          <IconButton
            icon={<Code />}
            label={t('turn.popOut')}
            onClick={() => onPopOut(response.text, response.messageId)}
          />
        )}
        {activities.length > 0 && onOpenDetails && (
          <IconButton icon={<ListTree />} label={t('turn.details')} onClick={onOpenDetails} />
        )}
      </div>
    </div>
  );
}
