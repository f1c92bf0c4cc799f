/*
 * Gives the window's components one object of chat operations, which send commands to the server
 * and change the jotai store where the window should not wait for an event. Simple commands go
 * through one helper that shows a failure. Creating, deleting and answering requests touch the
 * store only after the server has replied, while options and read marks are set in the store
 * first. Options alone are put back after a failure, and only if nothing newer has replaced them.
 */
import type { SessionCommand } from '@velto/shared/protocol/sessions';
import { useStore, type createStore } from 'jotai';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { skillsAtom, sourcesAtom } from '../../../atoms/entities/workspace-entities.ts';
import {
  changeSessionOptionsAtom,
  removeCredentialRequestAtom,
  removePermissionRequestAtom,
  sessionOptionsAtom,
} from '../../../atoms/sessions/session-requests.ts';
import {
  addSessionAtom,
  removeSessionAtom,
  sessionAtomFamily,
  sessionMetaMapAtom,
  updateSessionAtom,
} from '../../../atoms/sessions/sessions.ts';
import type { AppShellContextType, SessionOperations } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { deleteChat } from '../../../lib/sessions/delete-chat.ts';
import { reconcilePermissionMode } from '../../../lib/sessions/permission-mode-sync.ts';
import { sendSessionMessage } from '../../../lib/sessions/send-message.ts';
import { syncSessionOptions } from '../../../lib/sessions/session-list.ts';
import { defaultSessionOptions, type SessionOptions } from '../../../lib/sessions/session-options.ts';
import { getSessionTitle } from '../../../lib/sessions/session-title.ts';
import { holdsNothing } from '../../../lib/sessions/unused-chats.ts';
import { extractBadges } from '../../../lib/text/mentions.ts';
import { confirm } from '../../ui/confirm.ts';
import { showFailure } from '../../ui/show-failure.ts';
import { toast } from '../../ui/toaster.tsx';

/** Shown at once, and taken back if it fails: an agent must not seem held to a mode that it never got. */
function changeSessionOptions(
  store: ReturnType<typeof createStore>,
  sessionId: string,
  { permissionMode: mode, thinkingLevel: level }: Partial<SessionOptions>,
): void {
  // Read anew at each call, since `takeBack` needs the value of its own moment and not the one
  // from when the command was sent. A chat without an entry counts as having the defaults.
  const shown = () => store.get(sessionOptionsAtom).get(sessionId) ?? defaultSessionOptions;
  const set = (name: keyof SessionOptions, value: string, command: SessionCommand) => {
    // Must be read before the store is set, or there would be nothing to go back to.
    const before = shown()[name];
    store.set(changeSessionOptionsAtom, sessionId, { [name]: value });
    const takeBack = (error: unknown) => {
      showFailure(error);
      // The server holds to a level that it could not save.
      const isHeld = store.get(sessionAtomFamily(sessionId))?.thinkingLevel === value;
      // A later choice wins over an earlier failure: if the level goes from low to high and then
      // to medium, and high fails last, medium is shown, which is not high, so it stays.
      if (shown()[name] === value && !isHeld) store.set(changeSessionOptionsAtom, sessionId, { [name]: before });
      // What was shown before may itself be out of date, so the mode is compared with the server's
      // too. The user has been told of the failure already, so a second one is dropped.
      reconcilePermissionMode(store, sessionId).catch(() => undefined);
    };
    desktopApi().sessionCommand(sessionId, command).catch(takeBack);
  };
  // Mode and level travel as separate commands, so one can fail and be taken back while the other
  // stands.
  if (mode) set('permissionMode', mode, { type: 'setPermissionMode', mode });
  if (level) set('thinkingLevel', level, { type: 'setThinkingLevel', level });
}

/** Results come back as events to every window, this one included. */
export function useSessionOperations(
  workspaceId: string,
  workspaceSlug: string,
  hasDraft: AppShellContextType['hasDraft'],
): SessionOperations {
  const store = useStore();
  const { t } = useTranslation();
  // The object stays the same until a dependency changes. A `hasDraft` that is a new function at
  // each render would make a new object each time, and with it new props for whoever receives it.
  return useMemo(() => {
    // The failure is handled here, so a caller that waits learns when the command is over but not
    // whether it worked.
    const command = (sessionId: string, record: SessionCommand) =>
      desktopApi()
        .sessionCommand(sessionId, record)
        .then(() => undefined, showFailure);
    const plain = (type: 'flag' | 'unflag' | 'archive' | 'unarchive') => (id: string) => void command(id, { type });
    // The mark is shown before the server answers. `session &&` passes a missing session through
    // as it is, so marking a chat that the store lacks does not make up a half-filled one.
    const mark = (hasUnread: boolean) => (sessionId: string) => {
      store.set(updateSessionAtom, { sessionId, update: (session) => session && { ...session, hasUnread } });
      void command(sessionId, { type: hasUnread ? 'markUnread' : 'markRead' });
    };

    return {
      onFlagSession: plain('flag'),
      onUnflagSession: plain('unflag'),
      onArchiveSession: plain('archive'),
      onUnarchiveSession: plain('unarchive'),
      onMarkSessionUnread: mark(true),
      onMarkSessionRead: mark(false),
      onRenameSession: (id, name) => void command(id, { type: 'rename', name }),
      // Nobody asked for it, and it is told again when the connection is back.
      onSetActiveViewingSession: (id) =>
        void desktopApi()
          .sessionCommand(id, { type: 'setActiveViewing', workspaceId })
          .catch(() => undefined),
      onSessionStatusChange: (id, state) => void command(id, { type: 'setSessionStatus', state }),
      onSessionLabelsChange: (id, labels) => void command(id, { type: 'setLabels', labels }),
      // Hands its promise back, unlike the commands above, so that a caller can wait until the
      // sources have been sent.
      onSessionSourcesChange: (id, sourceSlugs) => command(id, { type: 'setSources', sourceSlugs }),

      onCreateSession: async (workspace, options) => {
        // The server announces sessions to other windows only, so this one lists its own.
        const session = await desktopApi().createSession(workspace, options);
        // The reply may lack its messages or their count, and an empty list and 0 take their
        // place. If `createSession` fails, the error reaches the caller before anything is added.
        store.set(addSessionAtom, {
          ...session,
          messages: session.messages ?? [],
          messageCount: session.messageCount ?? 0,
        });
        syncSessionOptions(store, [session]);
        return session;
      },
      onSendMessage: (sessionId, text, attachments, skillSlugs, extraBadges = [], storedAttachments, id) => {
        const mentions = extractBadges(text, store.get(skillsAtom), store.get(sourcesAtom), workspaceSlug, workspaceId);
        // Badges are matched by where they start in the text. With an extra badge at 0 and
        // mentions found at 0 and 12, only the mention at 12 is added, and the composer's own
        // label for the first one survives.
        const known = new Set(extraBadges.map(({ start }) => start));
        const badges = [...extraBadges, ...mentions.filter(({ start }) => !known.has(start))];
        return sendSessionMessage(store, { id, sessionId, text, attachments, storedAttachments, skillSlugs, badges });
      },

      // Answers true only once the chat is gone; a no and a failed deletion both give false.
      // Callers that have asked already pass `skipConfirmation`.
      onDeleteSession: async (sessionId, skipConfirmation = false) => {
        const meta = store.get(sessionMetaMapAtom).get(sessionId);
        // A chat that the list does not know cannot be shown to be empty, so it is asked about.
        if (!skipConfirmation && !holdsNothing(meta, hasDraft(sessionId))) {
          const isConfirmed = await confirm({
            title: t('dialog.deleteSessionConfirmation', { name: getSessionTitle(meta ?? {}, t('common.untitled')) }),
            description: t('dialog.cannotBeUndone'),
            confirmLabel: t('common.delete'),
            destructive: true,
          });
          if (!isConfirmed) return false;
        }
        try {
          // The server comes first: if it fails, the chat stays in the list and can be deleted
          // again.
          await deleteChat(sessionId);
        } catch (error) {
          showFailure(error);
          return false;
        }
        store.set(removeSessionAtom, sessionId);
        return true;
      },

      onSessionOptionsChange: (sessionId, updates) => changeSessionOptions(store, sessionId, updates),

      // A server that refuses an answer no longer asks. One that never heard it still waits, and asks only once.
      onRespondToPermission: async (sessionId, requestId, allowed, alwaysAllow, options) => {
        try {
          // A false answer means that the yes or no found nobody waiting. The request goes away
          // either way, but only a late yes is worth a notice, since after a late no nobody
          // expects anything to run.
          const isHeard = await desktopApi().respondToPermission(sessionId, requestId, allowed, alwaysAllow, options);
          store.set(removePermissionRequestAtom, sessionId, requestId);
          // An administrator's approval can come too late, and what was approved would seem to run.
          if (allowed && !isHeard) toast.error(t('auth.nobodyWaits'));
        } catch (error) {
          showFailure(error);
        }
      },
      onRespondToCredential: async (sessionId, requestId, response) => {
        try {
          await desktopApi().respondToCredential(sessionId, requestId, response);
          // Reached only when the call did not fail, so after an error the request stays and can
          // be answered again.
          store.set(removeCredentialRequestAtom, sessionId, requestId);
        } catch (error) {
          showFailure(error);
        }
      },
    };
  }, [store, t, workspaceId, workspaceSlug, hasDraft]);
}
