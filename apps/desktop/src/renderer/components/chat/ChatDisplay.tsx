import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { cn, CHAT_LAYOUT, groupMessagesByTurn, isAnswerNotice, Spinner } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { startTransition, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Session } from '../../../shared/types.ts';
import { pendingPermissionsAtom } from '../../atoms/session-requests.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { usePanel } from '../../context/PanelContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';
import { Button } from '../ui/button.tsx';
import { ActivityOverlay } from './activity/ActivityOverlay.tsx';
import { ChatInputZone } from './ChatInputZone.tsx';
import { ProcessingIndicator } from './ProcessingIndicator.tsx';
import { getTurnKey } from './turn-key.ts';
import { TurnView } from './TurnView.tsx';
import { useEscapeInterrupt } from './use-escape-interrupt.ts';
import { useStickToEnd } from './use-stick-to-end.ts';
import { useTurnActions } from './use-turn-actions.ts';
import { useTurnCardExpansion } from './use-turn-card-expansion.ts';

const FIRST_TURNS = 20;
const MORE_TURNS = 10;

interface ChatDisplayProps {
  session: Session;
  messagesLoading: boolean;
  messagesLoadError?: string;
  onRetryMessagesLoad: () => void;
}

function Transcript({
  session,
  visibleCount,
  actions,
}: {
  session: Session;
  visibleCount: number;
  actions: ReturnType<typeof useTurnActions>['actions'];
}) {
  const { t } = useTranslation();
  const { isCompactMode } = useAppShellContext();
  const { id, messages, isProcessing, currentStatus } = session;
  const expansion = useTurnCardExpansion(id);
  const turns = useMemo(
    () => groupMessagesByTurn(messages, { isSessionProcessing: isProcessing }),
    [messages, isProcessing],
  );
  const first = Math.max(0, turns.length - visibleCount);
  const lastUserTurn = turns.findLastIndex((turn) => turn.type === 'user' && !turn.message.isQueued);
  const firstWaiting = turns.findIndex((turn) => turn.type === 'user' && turn.message.isQueued);
  const startTime = messages.findLast(
    ({ role, isQueued, statusType }) => (role === 'user' && !isQueued) || statusType === 'unprompted_turn',
  )?.timestamp;
  const activeStep = turns.at(firstWaiting < 0 ? -1 : firstWaiting - 1);
  const todo =
    activeStep?.type === 'assistant' ? activeStep.todos?.find(({ status }) => status === 'in_progress') : undefined;
  const isWaitingForUser = useAtomValue(pendingPermissionsAtom).has(id);
  const statusText = currentStatus && translateEngineText(currentStatus.message);
  const statusMessage = isWaitingForUser ? t('chat.waitingForYou') : (statusText ?? todo?.activeForm);
  const indicator = isProcessing && (
    <ProcessingIndicator key="processing" startTime={startTime} statusMessage={statusMessage} />
  );
  return (
    <>
      {turns.slice(first).map((turn, offset) => {
        const index = first + offset;
        // The indicator says what this line would say.
        if (isProcessing && turn.type === 'system' && turn.message.role === 'status') return null;
        return [
          index === firstWaiting && indicator,
          <TurnView
            key={getTurnKey(turn)}
            turn={turn}
            index={index}
            sessionId={id}
            isLastResponse={index > lastUserTurn}
            expandedTurns={expansion.expandedTurns}
            expandedActivityGroups={expansion.expandedActivityGroups}
            onExpandedActivityGroupsChange={expansion.setExpandedActivityGroups}
            actions={actions}
            compactMode={isCompactMode}
          />,
        ];
      })}
      {firstWaiting < 0 && indicator}
    </>
  );
}

function LoadState({ error, onRetry }: { error?: string; onRetry: () => void }) {
  const { t } = useTranslation();
  return (
    <div className="m-auto flex flex-col items-center gap-3 p-8 text-center">
      {error ? (
        <>
          <p className="font-medium">{t('chat.loadFailed')}</p>
          <p className="text-muted max-w-md [overflow-wrap:anywhere]">{translateEngineText(error)}</p>
          <Button variant="outline" onClick={onRetry}>
            {t('common.retry')}
          </Button>
        </>
      ) : (
        // Most sessions are there at once; a spinner for a few frames would only flicker.
        <Spinner className="text-ghost size-5 animate-[turn_0.9s_linear_infinite,fade-in_0.3s_0.25s_backwards]" />
      )}
    </div>
  );
}

export function ChatDisplay({ session, messagesLoading, messagesLoadError, onRetryMessagesLoad }: ChatDisplayProps) {
  const { t } = useTranslation();
  const shell = useAppShellContext();
  const { isFocusedPanel } = usePanel();
  const { id, messages, isProcessing } = session;
  const [visibleCount, setVisibleCount] = useState(FIRST_TURNS);
  const showOlder = () =>
    // Old turns are drawn between frames, so that scrolling towards them stays smooth.
    startTransition(() => setVisibleCount((count) => (count < messages.length ? count + MORE_TURNS : count)));
  const { viewport, setContent, scrollToEnd } = useStickToEnd({
    sessionId: id,
    isFocusedPanel,
    visibleCount,
    onReachStart: showOlder,
    // Back at the end nobody looks at the old turns, which every streamed word would lay out again.
    onReachEnd: () => setVisibleCount(FIRST_TURNS),
  });
  const { actions, overlay, closeOverlay } = useTurnActions(session);

  const lastMessage = messages.at(-1);
  const seen = useRef(lastMessage?.id);
  useEffect(() => {
    // A message of the user brings the view to the end, also one that another window sent.
    if (lastMessage?.role === 'user' && lastMessage.id !== seen.current) scrollToEnd();
    seen.current = lastMessage?.id;
  }, [lastMessage, scrollToEnd]);

  const stop = () => {
    const last = messages.findLast((message) => message.role === 'user' && !message.isQueued);
    const draft = shell.getDraft(id);
    const text = [draft, last?.content ?? ''].filter(Boolean).join('\n\n');
    if (last?.content && !isAnswerNotice(last)) {
      shell.onInputChange(id, text);
      window.dispatchEvent(new CustomEvent('velto:restore-input', { detail: { sessionId: id, text } }));
    }
    desktopApi().cancelProcessing(id, false).catch(reportError);
  };
  const isEscapeArmed = useEscapeInterrupt(isProcessing && isFocusedPanel, stop);
  const isEmpty = !messagesLoading && !messagesLoadError && messages.length === 0;

  return (
    <div data-focus-zone="chat" className="flex min-h-0 flex-1 flex-col">
      <div
        ref={viewport}
        tabIndex={-1}
        role="log"
        aria-label={t('chat.conversation')}
        aria-busy={isProcessing}
        className="flex min-h-0 flex-1 flex-col overflow-y-auto [overflow-anchor:none] outline-none [scrollbar-gutter:stable_both-edges]"
      >
        {messagesLoading || messagesLoadError ? (
          <LoadState error={messagesLoadError} onRetry={onRetryMessagesLoad} />
        ) : (
          <div
            ref={setContent}
            className={cn('mx-auto w-full px-6 pb-6 max-md:px-3', CHAT_LAYOUT.maxWidth, isEmpty && 'my-auto')}
          >
            {isEmpty ? (
              <p className="text-faint text-center text-lg text-balance select-none">{t('chat.emptyState')}</p>
            ) : (
              <Transcript session={session} visibleCount={visibleCount} actions={actions} />
            )}
          </div>
        )}
      </div>
      <ChatInputZone
        session={session}
        isEscapeArmed={isEscapeArmed}
        onStop={stop}
        onSubmit={(text, attachments) => {
          void shell.onSendMessage(id, text, attachments);
          scrollToEnd();
        }}
      />
      <ActivityOverlay overlay={overlay} onClose={closeOverlay} />
    </div>
  );
}
