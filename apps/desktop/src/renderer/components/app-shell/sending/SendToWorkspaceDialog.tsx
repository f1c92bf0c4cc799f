/*
 * Sends the chats listed in an atom to a remote workspace that the user picks in SendDialog. One
 * click runs send, which listens for progress, lets transfer copy the chats in order, and turns
 * its loading toast into a success or an error. The map of arrived copies outlives a failed try
 * for as long as the component stays mounted. Closing empties the atom.
 */
import type { Workspace } from '@velto/shared/config/types';
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { useAtom } from 'jotai';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { sendToWorkspaceAtom } from '../../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { showFailure } from '../../ui/show-failure.ts';
import { toast } from '../../ui/toaster.tsx';
import { SendDialog } from './SendDialog.tsx';

/** Copies chats into a workspace on a remote server, one after the other. */
export function SendToWorkspaceDialog() {
  const { t } = useTranslation();
  const { workspaces, activeWorkspaceId, onSelectWorkspace } = useAppShellContext();
  const [sessionIds, setSessionIds] = useAtom(sendToWorkspaceAtom);
  const [progress, setProgress] = useState(0);
  /** The copies, by "target/session". Another try goes on where the last one failed, instead of making second ones. */
  const [arrived] = useState(() => new Map<string, string>());
  const count = sessionIds.length;

  const transfer = async (targetId: string) => {
    for (const [index, sessionId] of sessionIds.entries()) {
      // With chats a, b and c, where b failed, the next try to the same target passes over a and
      // starts at b. Another target has keys of its own and gets all three.
      if (arrived.has(`${targetId}/${sessionId}`)) continue;
      const copy = await desktopApi().transferSessionToWorkspace(sessionId, targetId, index, count);
      // Noted after the await, so a copy that was rejected leaves no entry and is tried again.
      arrived.set(`${targetId}/${sessionId}`, copy.sessionId);
    }
  };
  const send = async ({ id: targetId, name: target }: Workspace) => {
    const id = toast.loading(t('sendToWorkspace.sending', { count, target }));
    // Chat 1 of 4 (counted from 0) with 2 of 4 chunks sent gives (1 + 0.5) / 4 = 0.375. A chat
    // without chunks counts as done, which avoids 0 / 0.
    const stopListening = desktopApi().onTransferProgress(({ sessionIndex, sessionCount, chunkSent, chunkTotal }) =>
      setProgress((sessionIndex + (chunkTotal === 0 ? 1 : chunkSent / chunkTotal)) / sessionCount),
    );
    try {
      await transfer(targetId);
      // Read from the map, since the first chat may have been copied in an earlier try.
      const sessionId = arrived.get(`${targetId}/${sessionIds[0]}`);
      const open = () => void onSelectWorkspace(targetId, { sessionId }).catch(showFailure);
      const action = { label: t('common.open'), onClick: open };
      toast.success(t('sendToWorkspace.sent', { count, target }), { id, action });
      return true;
    } catch (error) {
      toast.error(t('sendToWorkspace.failedToSend', { count }), { id, description: describeFailure(error) });
      return false;
    } finally {
      // Runs after either return. Listening ends before the reset, or a late event could move the
      // bar off zero again.
      stopListening();
      setProgress(0);
    }
  };
  return (
    <SendDialog
      description={t('sendToWorkspace.description', { count })}
      emptyText={t('sendToWorkspace.noRemoteWorkspaces')}
      targets={workspaces.filter(({ id, remoteServer }) => remoteServer && id !== activeWorkspaceId)}
      progress={progress}
      onSend={send}
      onClose={() => setSessionIds([])}
    />
  );
}
