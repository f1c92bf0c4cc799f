/*
 * Chooses the component for a turn by its type and hands it the actions it needs. Assistant turns
 * become a card, question and auth requests have cards of their own, and the rest are message
 * bubbles. The exported component is memoized and puts a guard around the content, so a turn is
 * drawn again only when one of its props is a new value.
 */
import {
  CHAT_LAYOUT,
  cn,
  DrawGuard,
  getAssistantTurnUiKey,
  TurnCard,
  type ActivityItem,
  type AssistantTurn,
  type Turn,
} from '@velto/ui';
import { memo } from 'react';
import { AuthRequestCard } from './messages/AuthRequestCard.tsx';
import { MessageBubble } from './messages/MessageBubble.tsx';
import { QuestionCard } from './messages/QuestionCard.tsx';
import type { BranchOptions } from './sharing/branch.ts';

/**
 * One object serves all turns, so it must keep its identity between renders. A new one would
 * defeat the memo of every turn.
 */
export interface TurnActions {
  openFile: (path: string, line?: number) => void;
  openUrl: (url: string) => void;
  openActivity: (activity: ActivityItem, turn: AssistantTurn) => void;
  openChanges: (turn: AssistantTurn) => void;
  popOut: (text: string, messageId: string) => void;
  openDetails: (turn: AssistantTurn) => void;
  acceptPlan: (compactFirst: boolean, planPath?: string) => void;
  branch: (messageId: string, options?: BranchOptions) => void;
  shareBlock: (messageIds: string[]) => void;
  retryFrom: (messageId: string) => void;
}

interface TurnViewProps {
  turn: Turn;
  /**
   * The position in the whole list, not among the visible rows: with first 6, the third row has 8.
   * The key for the expanded state is made with it, so it must not shift when more turns are
   * shown.
   */
  index: number;
  sessionId: string;
  /** No message of the user follows it. */
  isLastResponse: boolean;
  /** The current search match is in this turn. */
  isRevealed: boolean;
  canBranch: boolean;
  /** The chat is in Explore. Only plans ask, so that no other turn is redrawn when that changes. */
  isExploring: boolean;
  /**
   * Compared by reference, as is the set below. A change must come as a new set, since one made in
   * place would not cause a redraw.
   */
  expandedTurns: ReadonlySet<string>;
  expandedActivityGroups: ReadonlySet<string>;
  onExpandedActivityGroupsChange: (groups: Set<string>) => void;
  actions: TurnActions;
  compactMode: boolean;
}

function TurnContent(props: TurnViewProps) {
  const { turn, index, sessionId, isLastResponse, actions, compactMode } = props;
  // The card's callbacks don't carry the turn, so those that need it are wrapped here. Without the
  // right to branch, the callback is left undefined. Both ways to accept a plan pass the
  // response's plan path and differ only in whether to compact first.
  if (turn.type === 'assistant') {
    const { response } = turn;
    return (
      <TurnCard
        intent={turn.intent}
        activities={turn.activities}
        response={response}
        isComplete={turn.isComplete}
        isLastResponse={isLastResponse}
        isExpanded={props.expandedTurns.has(getAssistantTurnUiKey(turn, index))}
        expandedActivityGroups={props.expandedActivityGroups}
        onExpandedActivityGroupsChange={props.onExpandedActivityGroupsChange}
        onOpenFile={actions.openFile}
        onOpenUrl={actions.openUrl}
        onOpenActivityDetails={(activity) => actions.openActivity(activity, turn)}
        onOpenMultiFileDiff={() => actions.openChanges(turn)}
        onPopOut={actions.popOut}
        onOpenDetails={() => actions.openDetails(turn)}
        onBranch={props.canBranch ? actions.branch : undefined}
        onShareBlock={actions.shareBlock}
        switchesMode={props.isExploring}
        onAcceptPlan={() => actions.acceptPlan(false, response?.planPath)}
        onAcceptPlanWithCompact={() => actions.acceptPlan(true, response?.planPath)}
        compactMode={compactMode}
      />
    );
  }
  // Past the assistant case, each turn holds a single message.
  const { message } = turn;
  if (turn.type === 'question-request') return <QuestionCard message={message} sessionId={sessionId} />;
  if (turn.type === 'auth-request') {
    // Can be answered only while no message of the user that has left the queue follows it.
    return <AuthRequestCard message={message} sessionId={sessionId} isInteractive={isLastResponse} />;
  }
  // Only user turns get the extra padding, and only a message with the error role gets a retry,
  // which starts from that message's own id.
  return (
    <div className={cn(turn.type === 'user' && (compactMode ? 'pt-4 pb-2' : CHAT_LAYOUT.userMessagePadding))}>
      <MessageBubble
        message={message}
        sessionId={sessionId}
        onOpenFile={actions.openFile}
        onOpenUrl={actions.openUrl}
        isRevealed={props.isRevealed}
        onRetry={message.role === 'error' ? () => actions.retryFrom(message.id) : undefined}
        compactMode={compactMode}
      />
    </div>
  );
}

export const TurnView = memo(function TurnView(props: TurnViewProps) {
  const { turn } = props;
  // An assistant turn may have no response yet, in which case the guard gets an empty string. The
  // turn object is the reset key, so an updated turn must be a new object to count as a change.
  const text = turn.type === 'assistant' ? turn.response?.text : turn.message.content;
  return (
    <DrawGuard text={text ?? ''} resetKey={turn}>
      <TurnContent {...props} />
    </DrawGuard>
  );
});
