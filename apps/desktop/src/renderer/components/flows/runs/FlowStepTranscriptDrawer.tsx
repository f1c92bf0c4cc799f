/*
 * Shows the conversation of one step's session in a drawer from the right, for reading only.
 * useStepSession loads the messages and keeps them current, Turns groups them into turns, and each
 * turn is drawn with the chat's own components. Whoever renders the drawer decides when it goes
 * away.
 */
import {
  Drawer,
  DrawerClose,
  DrawerContent,
  DrawerHeader,
  DrawerTitle,
  groupMessagesByTurn,
  IconButton,
  TurnCard,
  type AssistantTurn,
} from '@velto/ui';
import { X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Session } from '../../../../shared/types.ts';
import { ActivityOverlay } from '../../chat/activity/ActivityOverlay.tsx';
import { MessageBubble } from '../../chat/messages/MessageBubble.tsx';
import { getTurnKey } from '../../chat/turn-key.ts';
import type { TurnActions } from '../../chat/TurnView.tsx';
import { useTurnActions } from '../../chat/use-turn-actions.ts';
import { LoadingIndicator } from '../../ui/display/loading-indicator.tsx';
import { useStepSession } from './use-step-session.ts';

/**
 * Passes on only handlers that open something, such as a file, a link, an activity or the changes
 * of the turn.
 */
function Answer({ turn, actions }: { turn: AssistantTurn; actions: TurnActions }) {
  // Which activity groups are unfolded is kept per answer. It lasts as long as the turn keeps its
  // key, and is lost when the drawer closes.
  const [groups, setGroups] = useState(new Set<string>());
  return (
    <TurnCard
      activities={turn.activities}
      response={turn.response}
      isComplete={turn.isComplete}
      expandedActivityGroups={groups}
      onExpandedActivityGroupsChange={setGroups}
      onOpenFile={actions.openFile}
      onOpenUrl={actions.openUrl}
      onOpenActivityDetails={(activity) => actions.openActivity(activity, turn)}
      onOpenMultiFileDiff={() => actions.openChanges(turn)}
    />
  );
}

/** The chat's turns, without anything that would talk to the session. */
function Turns({ session }: { session: Session }) {
  // The overlay belongs to these actions, so it has to be rendered here as well, or opening an
  // activity would show nothing.
  const { actions, overlay, closeOverlay } = useTurnActions(session);
  // Grouped anew on each render, so streamed text shows up at once. The flag tells the grouping
  // that the last turn may still be growing.
  const turns = groupMessagesByTurn(session.messages, { isSessionProcessing: session.isProcessing });
  return (
    <>
      {turns.map((turn) => (
        <div key={getTurnKey(turn)}>
          {turn.type === 'assistant' ? (
            <Answer turn={turn} actions={actions} />
          ) : (
            <MessageBubble
              message={turn.message}
              sessionId={session.id}
              onOpenFile={actions.openFile}
              onOpenUrl={actions.openUrl}
            />
          )}
        </div>
      ))}
      <ActivityOverlay overlay={overlay} onClose={closeOverlay} onOpenFile={actions.openFile} />
    </>
  );
}

export interface FlowStepTranscriptDrawerProps {
  sessionId: string;
  stepTitle: string;
  /**
   * Has to take the drawer out of the tree, because it is rendered as open for as long as it is
   * mounted.
   */
  onClose: () => void;
}

export function FlowStepTranscriptDrawer({ sessionId, stepTitle, onClose }: FlowStepTranscriptDrawerProps) {
  const { t } = useTranslation();
  const { session, isLoading, error } = useStepSession(sessionId);
  // Used only when there are no messages, and an empty list counts as none. Messages that are
  // already there stay in view during a reload or after an error.
  const missing = isLoading ? (
    <LoadingIndicator className="flex-1" />
  ) : (
    <p className="text-muted m-auto">{error ?? t('flows.run.noTranscript')}</p>
  );
  // With open fixed to true, the only change the drawer can ask for is to close, so onClose can
  // ignore the value it is given.
  return (
    <Drawer open direction="right" onOpenChange={onClose}>
      <DrawerContent className="w-full max-w-[640px]">
        <DrawerHeader className="flex items-center gap-3">
          <DrawerTitle className="truncate">{stepTitle}</DrawerTitle>
          <code className="text-faint flex-1 truncate text-xs">{sessionId}</code>
          <DrawerClose>
            <IconButton icon={<X />} label={t('common.close')} tooltip={false} />
          </DrawerClose>
        </DrawerHeader>
        <div className="flex min-h-0 flex-1 flex-col gap-3 overflow-y-auto px-5 py-3">
          {session?.messages.length ? <Turns session={session} /> : missing}
        </div>
        <p className="border-line text-muted border-t px-5 py-3 text-sm">{t('flows.run.transcriptReadOnly')}</p>
      </DrawerContent>
    </Drawer>
  );
}
