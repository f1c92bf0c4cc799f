/*
 * Turns what is asked for in a conversation into calls of the app shell, messages sent again, or
 * an overlay to show. The hook keeps the opened overlay as state and returns it together with the
 * actions and a way to close it. The actions read the session and the shell through a getter when
 * they are called, so they needn't be made anew for each message. An overlay of a single call is
 * the exception to plain state: it is matched with the current messages at each render.
 */
import type { Message } from '@velto/core/index';
import { i18n } from '@velto/shared/i18n/instance';
import {
  collectFileChangesFromActivities,
  formatTurnAsMarkdown,
  getFirstFileChangeIdForActivity,
  toActivity,
  type ActivityItem,
  type FileChange,
} from '@velto/ui';
import { useStore } from 'jotai';
import { useMemo, useState } from 'react';
import type { Session } from '../../../shared/types.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { dispatchFocusInputEvent } from '../../lib/focus/focus-input.ts';
import { sendFailureId } from '../../event-processor/helpers.ts';
import { recallUnsent } from '../../lib/sessions/send-message.ts';
import { useLatest } from '../../lib/use-latest.ts';
import { approvePlan } from '../chat-input/index.ts';
import { openFileLink } from './open-file-link.ts';
import { branchFrom } from './sharing/branch.ts';
import { shareMessages } from './sharing/share.ts';
import type { TurnActions } from './TurnView.tsx';

export type OverlayState =
  | { type: 'activity'; activity: ActivityItem }
  | { type: 'multi-diff'; changes: FileChange[]; consolidated: boolean; focusedChangeId?: string }
  | { type: 'markdown'; content: string; title: string; forceCodeView?: boolean; messageId?: string };

/**
 * Only a Write counts, so an Edit of notes.md is still shown as a diff. Input without a path
 * becomes empty text, which doesn't match.
 */
const isDocumentWrite = ({ toolName, toolInput }: ActivityItem): boolean =>
  toolName === 'Write' && /\.(md|txt)$/i.test(String(toolInput?.file_path ?? ''));

/** Who looks at a running call sees its output as soon as it has one. */
function useCurrentCall(overlay: OverlayState | null, messages: Message[]): OverlayState | null {
  const toolUseId = overlay?.type === 'activity' ? overlay.activity.toolUseId : undefined;
  // The last message with this id wins. Without an id or a match the overlay stays as it was
  // opened.
  const message = toolUseId ? messages.findLast((candidate) => candidate.toolUseId === toolUseId) : undefined;
  // The activity is built again only when the message object or the overlay changes, so other
  // renders hand on the same object.
  return useMemo(() => (message ? { type: 'activity', activity: toActivity(message) } : overlay), [message, overlay]);
}

/** What the parts of a conversation ask for. The record stays the same, so that no turn is redrawn for it. */
export function useTurnActions(session: Session) {
  const shell = useAppShellContext();
  const [overlay, setOverlay] = useState<OverlayState | null>(null);
  const latest = useLatest({ session, shell });
  const store = useStore();

  // Neither session nor shell may become a dependency here, or each new message would bring a new
  // record of actions.
  const actions = useMemo<TurnActions>(() => {
    // With hasLeft the message counts as sent: its stored attachments are used again and it gets
    // no id. Otherwise its attachments come from recallUnsent and it keeps its id.
    const sendAgain = (message: Message, hasLeft: boolean) => {
      const { session: current, shell: root } = latest();
      const { content, badges } = message;
      const { attachments, storedAttachments } = hasLeft
        ? { storedAttachments: message.attachments }
        : recallUnsent(store, current.id, message);
      // The send step finds the other badges by itself, but not the skills of a project folder.
      const own = badges?.filter(({ type }) => ['context', 'colleague', 'skill'].includes(type));
      const id = hasLeft ? undefined : message.id;
      void root.onSendMessage(current.id, content, attachments, undefined, own, storedAttachments, id);
    };
    return {
      openFile: (path, line) =>
        void openFileLink(path, latest().session, (file) => latest().shell.onOpenFile(file, line)),
      openUrl: (url) => latest().shell.onOpenUrl(url),
      openActivity: (activity, turn) => {
        const isChange = activity.toolName === 'Edit' || activity.toolName === 'Write';
        // Anything but a change of code is shown as the call itself. A diff would need the changes
        // of the whole turn, which are collected only below.
        if (!isChange || isDocumentWrite(activity)) return setOverlay({ type: 'activity', activity });
        const changes = collectFileChangesFromActivities(turn.activities);
        // A turn without collected changes opens nothing, and an overlay that is already open
        // stays.
        if (changes.length === 0) return undefined;
        // The diff holds all changes of the turn, and this id marks the one that belongs to the
        // clicked activity.
        const focusedChangeId = getFirstFileChangeIdForActivity(activity.id, changes);
        return setOverlay({ type: 'multi-diff', changes, consolidated: false, focusedChangeId });
      },
      openChanges: (turn) => {
        const changes = collectFileChangesFromActivities(turn.activities);
        if (changes.length > 0) setOverlay({ type: 'multi-diff', changes, consolidated: true });
      },
      popOut: (content, messageId) =>
        setOverlay({ type: 'markdown', content, title: i18n.t('preview.response'), forceCodeView: true, messageId }),
      openDetails: (turn) =>
        setOverlay({
          type: 'markdown',
          content: formatTurnAsMarkdown(turn),
          title: i18n.t('preview.turnDetails'),
          messageId: turn.response?.messageId,
        }),
      acceptPlan: (compactFirst, planPath) => {
        const sessionId = latest().session.id;
        approvePlan(compactFirst, { sessionId, planPath, source: 'plan-card' });
        // The button goes, and the focus would fall back to whatever was used before it.
        if (!matchMedia('(pointer: coarse)').matches) dispatchFocusInputEvent({ sessionId });
      },
      branch: (messageId, options) =>
        void branchFrom(latest().session, messageId, latest().shell.onCreateSession, options),
      shareBlock: (messageIds) => {
        // Filtering the session's messages keeps their order in the chat, whatever the order of
        // the ids.
        const { id, messages } = latest().session;
        void shareMessages(
          id,
          'single',
          messages.filter((message) => messageIds.includes(message.id)),
        );
      },
      retryFrom: (messageId) => {
        const { messages } = latest().session;
        // An error whose id is derived from a message belongs to that very message, wherever it
        // stands. For any other error the nearest user message above it is asked again: with a
        // question, an answer, a second question and an error, the second one is sent. Without a
        // user message nothing happens.
        const unsent = messages.find(({ id }) => sendFailureId(id) === messageId);
        const position = messages.findIndex(({ id }) => id === messageId);
        const question = unsent ?? messages.slice(0, position).findLast(({ role }) => role === 'user');
        if (question) sendAgain(question, !unsent);
      },
    };
  }, [latest, store]);
  return { actions, overlay: useCurrentCall(overlay, session.messages), closeOverlay: () => setOverlay(null) };
}
