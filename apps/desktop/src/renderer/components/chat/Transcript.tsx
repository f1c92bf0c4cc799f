/*
 * Turns the last part of a chat's turn list into framed rows and puts the sign of progress among
 * them. Indexes are worked out on the whole list and then shifted by the first visible turn.
 * Search, selection and sharing only change the frame, while expansion and actions go on to the
 * turn itself.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { InTurn, type Turn } from '@velto/ui';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { Session } from '../../../shared/types.ts';
import { usePendingPermission } from '../../context/AppShellContext.tsx';
import { ProcessingIndicator } from './ProcessingIndicator.tsx';
import { sharedIdOf } from './sharing/share.ts';
import type { TurnSelection } from './sharing/use-turn-selection.ts';
import { getTurnKey, getTurnMessageIds } from './turn-key.ts';
import { TurnFrame } from './TurnFrame.tsx';
import { TurnView, type TurnActions } from './TurnView.tsx';
import { findTurnStart } from './use-chat-sending.ts';
import { useTurnCardExpansion } from './use-turn-card-expansion.ts';
import type { TurnWindow } from './use-turn-window.ts';

/**
 * In pixels. Every passed turn gets this same height, not a measured one.
 */
const USUAL_HEIGHT = 200;
/** In pixels. A reader who is further away from a turn that was only passed may never come there. */
const READING_DISTANCE = 50_000;

interface TranscriptProps {
  session: Session;
  turns: Turn[];
  view: Pick<TurnWindow, 'visibleCount' | 'passed'>;
  actions: TurnActions;
  search: { currentTurn?: string; matchingTurns: ReadonlySet<string> };
  selection: TurnSelection;
  compactMode: boolean;
}

/** Before the agent can begin, a message's files may be on their way for minutes. A queued one says that it waits. */
function isSending({ messages }: Session): boolean {
  // An empty chat has no last message and so is not sending.
  const last = messages.at(-1);
  return last?.role === 'user' && last.isPending === true && !last.isQueued;
}

function Progress({ session, activeTurn }: { session: Session; activeTurn?: Turn }) {
  const { t } = useTranslation();
  const { id, messages, currentStatus, isProcessing } = session;
  const isWaitingForUser = usePendingPermission(id) !== undefined;
  const start = findTurnStart(messages);
  const todos = activeTurn?.type === 'assistant' ? activeTurn.todos : undefined;
  const doing = currentStatus
    ? translateEngineText(currentStatus.message, currentStatus.said)
    : todos?.find(({ status }) => status === 'in_progress')?.activeForm;
  // A pending permission hides whatever the agent was doing, because the next step is the user's.
  // When nothing is processing, this is drawn only for a message on its way, so the text is the
  // one for sending.
  const working = isWaitingForUser ? t('chat.waitingForYou') : doing;
  return (
    <ProcessingIndicator startTime={start?.timestamp} statusMessage={isProcessing ? working : t('chat.sending')} />
  );
}

/**
 * Undefined means that no choice is going on, which differs from an empty set, where turns can be
 * chosen but none is yet. Turns of other types than user and assistant can't be chosen.
 */
function selectionOf(turn: Turn, selected?: ReadonlySet<string>) {
  if (!selected) return undefined;
  if (turn.type !== 'user' && turn.type !== 'assistant') return 'unavailable';
  return selected.has(getTurnKey(turn)) ? 'selected' : 'unselected';
}

/** The newest turns of a chat; what waits for the agent stands below the sign that it works. */
export function Transcript({ session, turns, view, actions, search, selection, compactMode }: TranscriptProps) {
  const { visibleCount, passed } = view;
  const { id, isProcessing, sharedUrl, sharedMessageIds } = session;
  const expansion = useTurnCardExpansion(id);
  // Without a shared URL the set is empty, even if message ids remain on the session, so no turn
  // is marked as shared.
  const sharedIds = useMemo(() => new Set(sharedUrl ? sharedMessageIds : []), [sharedUrl, sharedMessageIds]);
  const first = Math.max(0, turns.length - visibleCount);
  // Queued messages don't count, so the answer being written stays the last response while others
  // wait. With no user turn this is -1, and every turn comes after it.
  const lastUserTurn = turns.findLastIndex((turn) => turn.type === 'user' && !turn.message.isQueued);
  // The last turn that isn't a queued user message. The progress goes right after it.
  const lastActive = turns.findLastIndex((turn) => turn.type !== 'user' || !turn.message.isQueued);

  // A hidden status turn becomes null and is not filtered out, because the split below needs one
  // row for each turn from the first visible one on.
  const rows = turns.slice(first).map((turn, offset) => {
    // The sign of progress says what this line would say.
    if (isProcessing && turn.type === 'system' && turn.message.role === 'status') return null;
    const key = getTurnKey(turn);
    const isCurrentMatch = search.currentTurn === key;
    const drawn = (
      <TurnView
        turn={turn}
        index={first + offset}
        sessionId={id}
        isLastResponse={first + offset > lastUserTurn}
        isRevealed={isCurrentMatch}
        canBranch={session.supportsBranching === true && !session.hidden}
        isExploring={turn.type === 'assistant' && turn.response?.isPlan === true && session.permissionMode === 'safe'}
        expandedTurns={expansion.expandedTurns}
        expandedActivityGroups={expansion.expandedActivityGroups}
        onExpandedActivityGroupsChange={expansion.setExpandedActivityGroups}
        actions={actions}
        compactMode={compactMode}
      />
    );
    const otherMatch = search.matchingTurns.has(key) ? 'other' : undefined;
    return (
      <TurnFrame
        key={key}
        turnKey={key}
        match={isCurrentMatch ? 'current' : otherMatch}
        selection={selectionOf(turn, selection.selected)}
        isShared={sharedIds.size > 0 && getTurnMessageIds(turn).some((one) => sharedIds.has(sharedIdOf(one)))}
        onToggle={selection.toggle}
      >
        {passed.inTurn.has(key) ? (
          <InTurn name={key} height={USUAL_HEIGHT} within={READING_DISTANCE} isWanted={passed.wanted.has(key)}>
            {drawn}
          </InTurn>
        ) : (
          drawn
        )}
      </TurnFrame>
    );
  });
  const progress = (isProcessing || isSending(session)) && (
    <Progress key="progress" session={session} activeTurn={turns[lastActive]} />
  );
  // With 10 turns, 4 visible and the last one queued, first is 6 and lastActive is 8: three rows,
  // the progress, then one row. If queued turns fill the whole window the difference can fall
  // below zero; the clamp then puts the progress on top, where a negative slice would count from
  // the end. The keys let React keep each row as the progress moves.
  return [
    ...rows.slice(0, Math.max(0, lastActive + 1 - first)),
    progress,
    ...rows.slice(Math.max(0, lastActive + 1 - first)),
  ];
}
