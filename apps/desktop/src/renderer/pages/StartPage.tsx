/*
 * Offers a composer before any chat exists and turns its first message into one. Text is kept
 * under a draft id of the workspace, and the chosen options are held by useNewChatOptions until
 * the chat is made. On submit the chat is created, text typed meanwhile moves to it, the options
 * are reset, the new chat is opened if the page is still there, and the message is sent last, as
 * it needs the new id.
 */
import type { ContentBadge } from '@velto/core/index';
import type { FileAttachment } from '@velto/shared/config/types';
import { CHAT_LAYOUT, cn, VeltoMark } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { routes } from '../../shared/routes.ts';
import { newLabelAtom } from '../atoms/shell.ts';
import { holdKeys, InputContainer, useWorkspaceComposer } from '../components/chat-input/index.ts';
import { EmptyStateHint } from '../components/chat/messages/EmptyStateHint.tsx';
import { LabelBadgeRow } from '../components/entities/labels/LabelBadges.tsx';
import { PanelHeader } from '../components/panel/PanelHeader.tsx';
import { useAppShellContext } from '../context/AppShellContext.tsx';
import { useNavigation } from '../context/NavigationContext.tsx';
import { useNewChatOptions } from '../hooks/use-new-chat-options.ts';
import { startDraftOf } from '../lib/drafts/drafts.ts';
import { defaultSessionOptions } from '../lib/sessions/session-options.ts';

/** What a chat without a folder of the user's is asked for with. */
const NO_FOLDER = 'none';

/** Where nothing is open: the first message makes the chat, so that none stays empty. */
export function StartPage() {
  const { t } = useTranslation();
  const shell = useAppShellContext();
  const { activeWorkspaceId, onCreateSession, onSendMessage } = shell;
  // Stands in for a session id until there is one: the composer, sendFrom and the transfer in
  // createChat must all use this same id to reach the same text.
  const draftId = startDraftOf(activeWorkspaceId);
  const { navigate } = useNavigation();
  // React sets this to null when the page unmounts, which is how start learns that the user has
  // gone elsewhere.
  const page = useRef<HTMLDivElement>(null);
  // Two views of one choice: shown fills the controls, while requested() gives what
  // onCreateSession is asked for.
  const { shown: options, requested, choose, reset } = useNewChatOptions(activeWorkspaceId);
  // These defaults only give the controls something to show. They are not written back with
  // choose, so showing them does not turn them into a choice.
  const { permissionMode = defaultSessionOptions.permissionMode, thinkingLevel = defaultSessionOptions.thinkingLevel } =
    options;
  const { labels = [] } = options;
  // choose takes the whole list, so the old labels are repeated: with "a" set, adding "b" passes
  // "a" and "b". It also serves as the callback for a label that is newly created.
  const addLabel = (id: string) => choose({ labels: [...labels, id] });
  const askForLabel = useSetAtom(newLabelAtom);
  // The marker is a value the user can pick, not a path. The composer gets undefined for it, while
  // the options keep the marker itself.
  const folder = options.workingDirectory === NO_FOLDER ? undefined : options.workingDirectory;
  const composer = useWorkspaceComposer(draftId, folder);
  // Makes the chat and returns its id, taking care of what is typed in the meantime. isLeft tells
  // that the page was gone at the start, in which case no keys are held.
  const createChat = async (isLeft: boolean): Promise<string> => {
    // Not awaited yet: the promise is handed to holdKeys, so that keys can be held while the chat
    // is being made.
    const making = onCreateSession(activeWorkspaceId, requested());
    // The composer has yet to empty itself and to take the focus.
    await undefined;
    // In a narrow window the chat's composer waits for a tap, and takes nothing over.
    if (!isLeft && !shell.isCompactMode)
      await holdKeys(shell.sendMessageKey, making, async (written) => shell.giveBackInput(draftId, written));
    // The same promise as above, so no second chat is made. If it rejects, nothing is moved and
    // the draft keeps its text.
    const { id } = await making;
    // Read only after the chat exists, so it includes whatever was typed while waiting. That text
    // becomes the new chat's input and the start draft is emptied; otherwise it would show up
    // again on the next visit here.
    const writtenSince = shell.getDraft(draftId);
    if (writtenSince) {
      shell.onInputChange(id, writtenSince);
      shell.onInputChange(draftId, '');
    }
    return id;
  };
  const start = async (
    text: string,
    attachments?: FileAttachment[],
    skillSlugs?: string[],
    badges?: ContentBadge[],
  ) => {
    // Who has opened something else while the files were read stays there.
    const isLeft = !page.current;
    // If this throws, the steps below are skipped: the chosen options stay, nothing is opened and
    // no message is sent.
    const id = await createChat(isLeft);
    // Must follow createChat, which reads the options through requested(); an earlier reset would
    // make the chat without them.
    reset();
    // Beside an empty list, such as that of the flagged chats, it would be out of sight.
    if (!isLeft) navigate(routes.view.allSessions(id));
    // Comes after navigating, so the chat is already open while the message is on its way.
    // Awaiting it lets a failed send reject start, and with it the callback given to sendFrom.
    await onSendMessage(id, text, attachments, skillSlugs, badges);
  };
  return (
    <>
      <PanelHeader title={t('session.defaultTitle')} />
      <div ref={page} className={cn('m-auto w-full px-6 pb-[12vh]', CHAT_LAYOUT.maxWidth)}>
        <h2 className="mb-5 flex items-center justify-center gap-3 text-xl font-semibold tracking-[-0.015em]">
          <VeltoMark className="size-5" />
          {t('chat.emptyState')}
        </h2>
        <LabelBadgeRow
          className="mb-2"
          labels={shell.labels}
          sessionLabels={labels}
          onLabelsChange={(entries) => choose({ labels: entries })}
        />
        <InputContainer
          {...composer}
          autoFocus
          isEmptySession
          onSubmit={(...message) => {
            // sendFrom needs only the text and the attachments; the full argument list, with
            // skills and badges, goes on to start unchanged.
            const [text, attachments] = message;
            void shell.sendFrom(draftId, text, attachments, () => start(...message));
          }}
          permissionMode={permissionMode}
          onPermissionModeChange={(mode) => choose({ permissionMode: mode })}
          sessionFolderPath={NO_FOLDER}
          onWorkingDirectoryChange={(workingDirectory) => choose({ workingDirectory })}
          enabledSourceSlugs={options.enabledSourceSlugs}
          onSourcesChange={(enabledSourceSlugs) => choose({ enabledSourceSlugs })}
          sessionLabels={labels}
          onLabelAdd={addLabel}
          onAddLabel={(name) => askForLabel({ name, onCreated: addLabel })}
          currentConnection={options.llmConnection}
          currentModel={options.model}
          onModelChange={(model, llmConnection) => choose({ model, llmConnection })}
          thinkingLevel={thinkingLevel}
          onThinkingLevelChange={(level) => choose({ thinkingLevel: level })}
        />
        <EmptyStateHint className="mt-5" />
      </div>
    </>
  );
}
