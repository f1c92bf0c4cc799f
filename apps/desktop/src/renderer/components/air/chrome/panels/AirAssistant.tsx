/*
 * Shows a chat tied to the session that the engine keeps for the open canvas. On opening, the
 * session is looked up and its messages are loaded before the chat replaces the loading indicator.
 * A question flushes the canvas, goes to the engine and comes back as a session id, which the
 * panel then takes over. While that session is processing, a component without output watches the
 * blocks and brings new ones into view.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { useSetAtom } from 'jotai';
import { useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ensureSessionMessagesLoadedAtom } from '../../../../atoms/sessions/sessions.ts';
import { useAppShellContext, useSession } from '../../../../context/AppShellContext.tsx';
import { useLoadedMessages } from '../../../../hooks/use-loaded-messages.ts';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { ChatDisplay } from '../../../chat/ChatDisplay.tsx';
import { LoadingIndicator } from '../../../ui/display/loading-indicator.tsx';
import { useAir, useAirActions } from '../../air-context.ts';
import { AirFinderPanel } from '../../surface/AirFinderPanel.tsx';
import { MadeThings } from './MadeThings.tsx';

/** The engine names the session: the remembered one when the panel opens, and again with each question. */
function useAssistant() {
  const { workspaceId, canvasId, flush } = useAirActions();
  const { sendFrom } = useAppShellContext();
  const load = useSetAtom(ensureSessionMessagesLoadedAtom);
  const [found, setFound] = useState<{ sessionId?: string; error?: string }>();
  // Stands in for the session id until there is a session. It holds both ids, so that two canvases
  // do not share a draft.
  const draftId = `unsaved-${workspaceId}-${canvasId}`;
  const find = useCallback(() => {
    const read = async () => {
      const sessionId = (await desktopApi().readAirAssistantTurns(workspaceId, canvasId))?.sessionId;
      if (sessionId) await load(sessionId);
      return { sessionId };
    };
    // Until this settles, `found` is undefined, which is what counts as loading. A failure is
    // stored as text beside no session, and the chat offers `find` again as its retry.
    read().then(setFound, (error: unknown) => setFound({ error: describeFailure(error) }));
  }, [workspaceId, canvasId, load]);
  useEffect(find, [find]);
  useLoadedMessages(found?.sessionId);

  const ask = async (prompt: string) => {
    // The assistant reads the canvas as the engine has it.
    await flush();
    // The messages are loaded before the id is stored, so the chat does not switch to a session
    // that has yet to load.
    const sessionId = await desktopApi().askAirAssistant(workspaceId, canvasId, prompt);
    await load(sessionId);
    setFound({ sessionId });
  };
  const send = (prompt: string) => void sendFrom(found?.sessionId ?? draftId, prompt, undefined, () => ask(prompt));
  return { session: useSession(found?.sessionId ?? ''), draftId, isLoading: !found, error: found?.error, find, send };
}

/** A process is laid out to the right of all others, where few windows still show it. */
function NewBlocksInView() {
  const { blocks } = useAir().canvas;
  const { showNewBlocks } = useAirActions();
  // Starts with the blocks present at mounting, that is when processing begins, so these do not
  // count as new.
  const known = useRef(blocks);
  useEffect(() => {
    const before = new Set(known.current.map(({ id }) => id));
    // Moves the baseline on with every change. If a and b were known and c arrives, only c is
    // shown, and the next change is compared with a, b and c.
    known.current = blocks;
    const added = blocks.filter(({ id }) => !before.has(id));
    if (added.length > 0) showNewBlocks(added.map(({ id }) => id));
  }, [blocks, showNewBlocks]);
  return null;
}

/** A chat whose agent reads and changes the open canvas. Key it by the canvas. */
export function AirAssistant({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation();
  const { session, draftId, isLoading, error, find, send } = useAssistant();
  return (
    <AirFinderPanel
      hideSearch
      title={t('air.assistant.title')}
      storageKey="assistant"
      width={400}
      height={620}
      onClose={onClose}
    >
      {session?.isProcessing && <NewBlocksInView />}
      {isLoading ? (
        <LoadingIndicator className="flex-1" />
      ) : (
        <ChatDisplay
          compactMode
          session={session}
          draftId={draftId}
          messagesLoadError={error}
          emptyStateLabel={t('air.assistant.empty')}
          placeholder={t('air.assistant.placeholder')}
          belowMessages={session && !session.isProcessing && <MadeThings sessionId={session.id} />}
          onRetryMessagesLoad={find}
          onSendMessage={send}
        />
      )}
    </AirFinderPanel>
  );
}
