import { describeFailure } from '@velto/shared/i18n/engine-text';
import type { SessionCommand } from '@velto/shared/protocol/sessions';
import { useStore } from 'jotai';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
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
import { skillsAtom, sourcesAtom } from '../../../atoms/entities/workspace-entities.ts';
import type { AppShellContextType } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import { extractBadges } from '../../../lib/text/mentions.ts';
import { reconcilePermissionMode } from '../../../lib/sessions/permission-mode-sync.ts';
import { sendSessionMessage } from '../../../lib/sessions/send-message.ts';
import { syncSessionOptions } from '../../../lib/sessions/session-list.ts';
import { defaultSessionOptions, type SessionOptions } from '../../../lib/sessions/session-options.ts';
import { getSessionTitle } from '../../../lib/sessions/session-title.ts';
import { confirm } from '../../ui/confirm-dialog.tsx';
import { toast } from '../../ui/toaster.tsx';

type SessionOperations = Pick<
  AppShellContextType,
  | 'onCreateSession'
  | 'onSendMessage'
  | 'onRenameSession'
  | 'onFlagSession'
  | 'onUnflagSession'
  | 'onArchiveSession'
  | 'onUnarchiveSession'
  | 'onMarkSessionRead'
  | 'onMarkSessionUnread'
  | 'onSetActiveViewingSession'
  | 'onSessionStatusChange'
  | 'onSessionLabelsChange'
  | 'onSessionSourcesChange'
  | 'onDeleteSession'
  | 'onSessionOptionsChange'
  | 'onRespondToPermission'
  | 'onRespondToCredential'
>;

/** What the user does to sessions. Results come back as events to every window, this one included. */
export function useSessionOperations(workspaceId: string, workspaceSlug: string): SessionOperations {
  const store = useStore();
  const { t } = useTranslation();
  return useMemo(() => {
    const fail = (error: unknown) => {
      reportError(error);
      toast.error(t('toast.actionFailed'), { description: describeFailure(error) });
    };
    const command = (sessionId: string, record: SessionCommand) =>
      desktopApi()
        .sessionCommand(sessionId, record)
        .then(() => undefined, fail);
    const plain = (type: 'flag' | 'unflag' | 'archive' | 'unarchive' | 'markRead' | 'markUnread') => (id: string) =>
      void command(id, { type } as SessionCommand);
    const optionsOf = (sessionId: string) => store.get(sessionOptionsAtom).get(sessionId) ?? defaultSessionOptions;
    /** Shown at once, and taken back if it fails: an agent must not seem held to a mode that it never got. */
    const setOption = (id: string, name: keyof SessionOptions, value: string, record: SessionCommand) => {
      const before = optionsOf(id)[name];
      store.set(changeSessionOptionsAtom, id, { [name]: value });
      const takeBack = (error: unknown) => {
        fail(error);
        // The server holds to a level that it could not save.
        const isHeld = store.get(sessionAtomFamily(id))?.thinkingLevel === value;
        if (optionsOf(id)[name] === value && !isHeld) store.set(changeSessionOptionsAtom, id, { [name]: before });
        reconcilePermissionMode(store, id).catch(() => undefined);
      };
      desktopApi().sessionCommand(id, record).catch(takeBack);
    };

    return {
      onFlagSession: plain('flag'),
      onUnflagSession: plain('unflag'),
      onArchiveSession: plain('archive'),
      onUnarchiveSession: plain('unarchive'),
      onMarkSessionUnread: (id) => {
        store.set(updateSessionAtom, {
          sessionId: id,
          update: (session) => session && { ...session, hasUnread: true },
        });
        void command(id, { type: 'markUnread' });
      },
      onMarkSessionRead: (id) => {
        store.set(updateSessionAtom, {
          sessionId: id,
          update: (session) => session && { ...session, hasUnread: false },
        });
        void command(id, { type: 'markRead' });
      },
      onRenameSession: (id, name) => void command(id, { type: 'rename', name }),
      // Nobody asked for it, and it is told again when the connection is back.
      onSetActiveViewingSession: (id) =>
        void desktopApi()
          .sessionCommand(id, { type: 'setActiveViewing', workspaceId })
          .catch(() => undefined),
      onSessionStatusChange: (id, state) => void command(id, { type: 'setSessionStatus', state }),
      onSessionLabelsChange: (id, labels) => void command(id, { type: 'setLabels', labels }),
      onSessionSourcesChange: (id, sourceSlugs) => void command(id, { type: 'setSources', sourceSlugs }),

      onCreateSession: async (workspace, options) => {
        // The server announces sessions to other windows only, so this one lists its own.
        const session = await desktopApi().createSession(workspace, options);
        store.set(addSessionAtom, {
          ...session,
          messages: session.messages ?? [],
          messageCount: session.messageCount ?? 0,
        });
        syncSessionOptions(store, [session]);
        return session;
      },
      onSendMessage: (sessionId, text, attachments, skillSlugs, extraBadges = [], storedAttachments) => {
        const mentions = extractBadges(text, store.get(skillsAtom), store.get(sourcesAtom), workspaceSlug, workspaceId);
        const badges = [...extraBadges, ...mentions];
        return sendSessionMessage(store, { sessionId, text, attachments, storedAttachments, skillSlugs, badges });
      },

      onDeleteSession: async (sessionId, skipConfirmation = false) => {
        const meta = store.get(sessionMetaMapAtom).get(sessionId);
        const isEmpty = meta?.messageCount === 0 && !meta.name && !meta.isProcessing;
        if (!skipConfirmation && !isEmpty) {
          const isConfirmed = await confirm({
            title: t('dialog.deleteSessionConfirmation', { name: getSessionTitle(meta ?? {}, t('common.untitled')) }),
            description: t('dialog.cannotBeUndone'),
            confirmLabel: t('common.delete'),
            destructive: true,
          });
          if (!isConfirmed) return false;
        }
        try {
          await desktopApi().deleteSession(sessionId);
        } catch (error) {
          fail(error);
          return false;
        }
        store.set(removeSessionAtom, sessionId);
        return true;
      },

      onSessionOptionsChange: (sessionId, updates) => {
        const { permissionMode: mode, thinkingLevel: level } = updates;
        if (mode) setOption(sessionId, 'permissionMode', mode, { type: 'setPermissionMode', mode });
        if (level) setOption(sessionId, 'thinkingLevel', level, { type: 'setThinkingLevel', level });
      },

      // The request goes away whatever the answer's fate: an agent that is gone must not block the input.
      onRespondToPermission: async (sessionId, requestId, allowed, alwaysAllow, options) => {
        await desktopApi().respondToPermission(sessionId, requestId, allowed, alwaysAllow, options).catch(fail);
        store.set(removePermissionRequestAtom, sessionId, requestId);
      },
      onRespondToCredential: async (sessionId, requestId, response) => {
        await desktopApi().respondToCredential(sessionId, requestId, response).catch(fail);
        store.set(removeCredentialRequestAtom, sessionId, requestId);
      },
    };
  }, [store, t, workspaceId, workspaceSlug]);
}
