/*
 * Shows one conversation: a scrolling log of turns, the chips and the input below it, and the
 * overlays that open from it. `useChat` turns the session into turns and passes them on to
 * selection, scrolling, search, follow-ups and sending; the component then lays out the results.
 * The transcript's code is loaded separately, so the input can be used before it has come. Input,
 * follow-up popup and Escape all act through the same `submit` and `stop`. A chat that does not
 * exist yet is replaced by an empty session, so the rest needs no special case for it.
 */
import { cn, CHAT_CLASSES, CHAT_LAYOUT, groupMessagesByTurn } from '@velto/ui';
import { useEffect, useImperativeHandle, useMemo, useRef, type ComponentProps, type ReactNode, type Ref } from 'react';
import { useTranslation } from 'react-i18next';
import type { Session } from '../../../shared/types.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { usePanel } from '../../context/PanelContext.tsx';
import { loadedLater } from '../../lib/loaded-later.ts';
import { FlowRunChips } from '../entities/flows/FlowRunChips.tsx';
import { ActivityOverlay } from './activity/ActivityOverlay.tsx';
import { ActiveOptionBadges } from './badges/ActiveOptionBadges.tsx';
import { BackgroundFinishedChip } from './badges/BackgroundFinishedChip.tsx';
import { ChatInputZone } from './ChatInputZone.tsx';
import { AnnotationPopup } from './follow-ups/AnnotationPopup.tsx';
import { useFollowUpChips } from './follow-ups/use-follow-up-chips.ts';
import { useFollowUps } from './follow-ups/use-follow-ups.ts';
import { EmptyStateHint } from './messages/EmptyStateHint.tsx';
import { LoadState } from './messages/LoadState.tsx';
import { MatchStepper } from './search/MatchStepper.tsx';
import { useChatSearch, useReportedMatches } from './search/use-chat-search.ts';
import { useSettledQuery } from './search/use-settled-query.ts';
import { SelectionBar } from './sharing/SelectionBar.tsx';
import { useTurnSelection } from './sharing/use-turn-selection.ts';
import { readByKeys } from './read-by-keys.ts';
import { useChatSending, type SendMessage } from './use-chat-sending.ts';
import { useEarlyWords } from './use-early-words.ts';
import { useEscapeInterrupt } from './use-escape-interrupt.ts';
import { isSameForInput, useSteadySession } from './use-steady.ts';
import { useTurnActions } from './use-turn-actions.ts';
import { useTurnWindow } from './use-turn-window.ts';

/** The cards and their markdown are a third of the page's code, and the input does not wait for them. */
const { useModule: useTranscript } = loadedLater(() => import('./Transcript.tsx'));

/**
 * What a parent can read and steer through `ref`. The numbers are those of the latest render, and
 * a change of them does not by itself render the parent again.
 */
export interface ChatDisplayHandle {
  goToNextMatch: () => void;
  goToPrevMatch: () => void;
  matchCount: number;
  currentMatchIndex: number;
  isHighlighting: boolean;
  startMessageSelection: () => void;
}

/**
 * Other props of the input zone can be given to `ChatDisplay` and are passed on. The four left out
 * are supplied here.
 */
type InputOptions = Omit<ComponentProps<typeof ChatInputZone>, 'session' | 'onSubmit' | 'onStop' | 'isEscapeArmed'>;

interface ChatDisplayProps extends InputOptions {
  /** Null in a host that makes the chat when `onSendMessage` brings its first message. */
  session: Session | null;
  /** Names the draft of a chat that is still to be made. */
  draftId?: string;
  messagesLoading?: boolean;
  messagesLoadError?: string;
  onRetryMessagesLoad?: () => void;
  /** Inside another screen: without search, chips and room around the messages. */
  compactMode?: boolean;
  /**
   * Takes the place of the standard text and also removes the hint below it.
   */
  emptyStateLabel?: string;
  belowMessages?: ReactNode;
  onSendMessage?: SendMessage;
  /**
   * Gets the height of the messages, not of the scrolling area around them: once when observing
   * begins and then at each change.
   */
  onContentHeightChange?: (height: number) => void;
  ref?: Ref<ChatDisplayHandle>;
}

/**
 * Has the draft's id as its own, so that whatever is looked up by session id finds the draft of
 * the chat to come.
 */
const unsavedChat = (draftId: string, workspaceId: string): Session => ({
  id: draftId,
  workspaceId,
  workspaceName: '',
  lastMessageAt: 0,
  messages: [],
  isProcessing: false,
});

/**
 * Takes the element itself and not a ref, because the content is absent while the load state is
 * shown. When it mounts, the changed value runs the effect again and observation starts.
 */
function useReportedHeight(content: HTMLElement | null, report?: (height: number) => void): void {
  useEffect(() => {
    if (!content || !report) return undefined;
    const observer = new ResizeObserver(() => report(content.offsetHeight));
    observer.observe(content);
    return () => observer.disconnect();
  }, [content, report]);
}

/** A message of the user brings the view to the end, also one that another window sent. */
function useEndOnOwnMessage({ messages }: Session, scrollToEnd: () => void): void {
  const last = messages.at(-1);
  // Starts with the message that is last at mount, so opening a chat that ends with the user's
  // words does not count as sending them.
  const seen = useRef(last?.id);
  useEffect(() => {
    // Nothing happens while `seen` is empty, so a history that loads into an empty chat does not
    // scroll. After that, if `m4` was last, a user's `m5` scrolls to the end, while one from the
    // agent is only noted.
    if (last?.role === 'user' && seen.current && last.id !== seen.current) scrollToEnd();
    seen.current = last?.id;
  }, [last, scrollToEnd]);
}

/**
 * The order of the hooks follows the data: the turns come from the session, the window of turns
 * has to know of a search or selection, and search, follow-ups and sending then work with that
 * window.
 */
function useChat(props: ChatDisplayProps) {
  const { session: given, draftId = '', compactMode, onSendMessage, onContentHeightChange, ref } = props;
  const { activeWorkspaceId } = useAppShellContext();
  const { isFocusedPanel } = usePanel();
  // Without the memo a chat that is not made yet would be a new object with a new `messages` array
  // at each render, and the turns and what depends on them would be computed again every time.
  const session = useMemo(() => given ?? unsavedChat(draftId, activeWorkspaceId), [given, draftId, activeWorkspaceId]);
  const { id, messages, isProcessing } = session;
  useEarlyWords(draftId, given?.id);
  const turns = useMemo(
    () => groupMessagesByTurn(messages, { isSessionProcessing: isProcessing }),
    [messages, isProcessing],
  );
  const searchText = useSettledQuery();
  // Only the focused panel searches, and none in compact mode. For the others the query is empty,
  // whatever was typed.
  const query = isFocusedPanel && !compactMode ? searchText : '';
  const selection = useTurnSelection(session, turns);
  // A selection in progress holds the window even before a turn is picked, since an empty set is
  // truthy too.
  const view = useTurnWindow({ sessionId: id, turns, isFocusedPanel, isHeld: Boolean(query || selection.selected) });
  const search = useChatSearch(turns, query, view);
  useReportedMatches(id, search.count);
  const followUps = useFollowUps(session, turns, view);
  const { submit, stop } = useChatSending(session, view.scrollToEnd, onSendMessage);
  // Armed only for a running answer in the focused panel, so Escape does not stop a chat in
  // another one.
  const isEscapeArmed = useEscapeInterrupt(isProcessing && isFocusedPanel, stop);
  useEndOnOwnMessage(session, view.scrollToEnd);
  useReportedHeight(view.content, onContentHeightChange);
  // Without a dependency list the handle is made anew after each render, which keeps the match
  // count and index in it up to date.
  useImperativeHandle(ref, () => ({
    goToNextMatch: search.goToNextMatch,
    goToPrevMatch: search.goToPrevMatch,
    matchCount: search.count,
    currentMatchIndex: search.index,
    isHighlighting: search.count > 0,
    startMessageSelection: selection.start,
  }));
  return { session, turns, selection, view, search, followUps, submit, stop, isEscapeArmed };
}

type Chat = ReturnType<typeof useChat>;

/**
 * Compact mode leaves out the chips but keeps the bar for a selection. The key on the flow runs
 * gives each chat a fresh instance, so state from one does not carry over to the next.
 */
function AboveInput({ chat, compactMode }: { chat: Chat; compactMode?: boolean }) {
  const { session, selection } = chat;
  return (
    <div data-beside-message className={cn(CHAT_CLASSES.column, 'relative shrink-0 px-6 max-md:px-5')}>
      {!compactMode && <BackgroundFinishedChip sessionId={session.id} />}
      {!compactMode && <FlowRunChips key={session.id} sessionId={session.id} />}
      {!compactMode && <ActiveOptionBadges sessionId={session.id} sessionLabels={session.labels} />}
      {selection.selected && (
        <SelectionBar count={selection.selected.size} onShare={selection.share} onCancel={selection.cancel} />
      )}
    </div>
  );
}

function EmptyChat({ label }: { label?: string }) {
  const { t } = useTranslation();
  return (
    <>
      <p className="text-muted text-center text-lg text-balance select-none">{label ?? t('chat.emptyState')}</p>
      {!label && <EmptyStateHint className="mt-2" />}
    </>
  );
}

/** One conversation above its input. */
export function ChatDisplay(props: ChatDisplayProps) {
  const { messagesLoading, messagesLoadError, onRetryMessagesLoad, emptyStateLabel, compactMode } = props;
  const { t } = useTranslation();
  const { isCompactMode } = useAppShellContext();
  const chat = useChat(props);
  // An open follow-up shows its popup, and sending from there submits an empty text through the
  // same `submit` that the input uses.
  const { session, view, followUps } = chat;
  const { viewport, setContent } = view;
  const { actions, overlay, closeOverlay } = useTurnActions(session);
  // The input gets a session that `isSameForInput` holds steady, while the transcript, the log and
  // the chips use the live one.
  const steadySession = useSteadySession(session, isSameForInput);
  const chips = useFollowUpChips(followUps);
  // While it loads, Tab must not pass it over. A colleague begins to work without a message that one sees.
  const isEmpty = !messagesLoading && !session.isProcessing && session.messages.length === 0;
  // Undefined until the module has loaded. A chat with messages shows the load state until then;
  // an empty one needs no transcript and shows its greeting at once. An error in loading the
  // messages comes before both, even if some messages are there.
  const Transcript = useTranscript()?.Transcript;
  // `ref` belongs to this component's handle and must not reach the input. The rest is spread
  // first on `ChatInputZone`, so the steady session, the callbacks and the follow-up chips set
  // after it win over props of the same name.
  const { ref: _ref, ...inputOptions } = props;
  return (
    <div data-focus-zone="chat" className="relative flex min-h-0 flex-1 flex-col">
      {chat.search.count > 0 && <MatchStepper {...chat.search} />}
      <div
        ref={viewport}
        tabIndex={isEmpty ? -1 : 0}
        role="log"
        aria-label={t('chat.conversation')}
        aria-busy={session.isProcessing}
        onKeyDown={(event) => readByKeys(event)}
        className="flex min-h-0 flex-1 flex-col overflow-y-auto [overflow-anchor:none] outline-offset-[-2px] [scrollbar-gutter:stable_both-edges]"
      >
        {messagesLoading || messagesLoadError || (!isEmpty && !Transcript) ? (
          <LoadState error={messagesLoadError} onRetry={onRetryMessagesLoad} />
        ) : (
          <div
            ref={setContent}
            className={cn(
              'mx-auto w-full px-6 pb-6 max-md:px-3',
              CHAT_LAYOUT.maxWidth,
              compactMode && 'px-3 pb-2',
              isEmpty && 'my-auto',
              // A message of the user brings its own room.
              !isEmpty && chat.turns[0]?.type !== 'user' && (compactMode ? 'pt-4' : 'pt-7'),
            )}
          >
            {isEmpty || !Transcript ? (
              <EmptyChat label={emptyStateLabel} />
            ) : (
              <Transcript {...chat} actions={actions} compactMode={compactMode ?? isCompactMode} />
            )}
          </div>
        )}
      </div>
      {props.belowMessages}
      <AboveInput chat={chat} compactMode={compactMode} />
      <ChatInputZone
        {...inputOptions}
        session={steadySession}
        isEscapeArmed={chat.isEscapeArmed}
        onStop={chat.stop}
        onSubmit={chat.submit}
        {...chips}
      />
      {followUps.open && (
        <AnnotationPopup
          key={followUps.open.annotation.id}
          sessionId={session.id}
          passage={followUps.open}
          onSend={() => chat.submit('')}
          onClose={followUps.close}
        />
      )}
      <ActivityOverlay
        overlay={overlay}
        onClose={closeOverlay}
        onOpenFile={actions.openFile}
        onShareBlock={(id) => actions.shareBlock([id])}
      />
    </div>
  );
}
