/*
 * Draws the input below a chat and joins it to the session's composer, to the app shell's drafts
 * and to structured requests. The composer's props are spread first, the caller's after them, and
 * the embedded set last, so in compact mode the embedded values win over both. Approving a plan
 * goes through the same composer and the caller's submit, and it borrows the draft through the
 * shell.
 */
import { cn, CHAT_CLASSES } from '@velto/ui';

import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import type { Session } from '../../../shared/types.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { showDraft } from '../../lib/drafts/show-draft.ts';
import {
  InputContainer,
  InputErrorBoundary,
  usePlanApproval,
  useSessionComposer,
  useStructuredInput,
  type FollowUpProps,
  type FreeFormInputProps,
} from '../chat-input/index.ts';

/** Inside another screen the host decides how the agent runs, and the chat may not exist yet. */
const EMBEDDED: Partial<FreeFormInputProps> = {
  compactMode: true,
  autoFocus: true,
  hideAttachments: true,
  permissionMode: undefined,
  onPermissionModeChange: undefined,
  onModelChange: undefined,
  onWorkingDirectoryChange: undefined,
  onSourcesChange: undefined,
  onLabelAdd: undefined,
  onSessionStatusChange: undefined,
};

type HostProp =
  | 'onSubmit'
  | 'onStop'
  | 'isEscapeArmed'
  | 'compactMode'
  | 'placeholder'
  | 'compactInputMinHeight'
  | 'onSelectFromCatalog'
  | 'onManualEdit';

interface ChatInputZoneProps extends Pick<FreeFormInputProps, HostProp>, FollowUpProps {
  session: Session;
}

export const ChatInputZone = memo(function ChatInputZone(props: ChatInputZoneProps) {
  // These two are taken out of the rest because they don't reach the input as they came:
  // compactMode arrives only by way of EMBEDDED, and a missing placeholder is replaced by a
  // translated one.
  const { session, compactMode, placeholder, ...host } = props;
  const { t } = useTranslation();
  const { id } = session;
  const shell = useAppShellContext();
  const composer = useSessionComposer(session);
  // The type of the state is also part of the error boundary's reset key. Chat "a" without a
  // request gives "a::freeform", so another chat or another kind of request changes the key.
  const { state, respond, requestKey } = useStructuredInput(id);
  const clearDraft = () => {
    shell.onInputChange(id, '');
    shell.onAttachmentsChange(id, []);
  };
  usePlanApproval({
    ...composer,
    onSubmit: host.onSubmit,
    // The draft must be read before it is emptied, or an empty text would be returned. Both the
    // shell's copy and the shown text are emptied.
    takeDraft: () => {
      const draft = shell.getDraft(id);
      shell.onInputChange(id, '');
      showDraft(id, '');
      return draft;
    },
    putBackDraft: (text) => shell.giveBackInput(id, text),
  });
  return (
    // The gutter of the conversation's scroll bar, so that both keep one axis.
    <div
      className={cn(
        'relative shrink-0 overflow-hidden pt-1',
        compactMode ? 'pb-2.5' : 'pb-4 [scrollbar-gutter:stable_both-edges] max-md:pb-2.5',
      )}
    >
      <div className={cn(CHAT_CLASSES.column, compactMode ? 'px-2.5' : 'px-6 max-md:px-2.5')}>
        <InputErrorBoundary sessionId={id} resetKey={`${id}::${state?.type ?? 'freeform'}`} onClearDraft={clearDraft}>
          <InputContainer
            {...composer}
            {...host}
            autoFocus={composer.isFocusedPanel && !shell.isCompactMode}
            placeholder={placeholder ?? t(composer.isEmptySession ? 'chat.placeholderStart' : 'chat.placeholderReply')}
            structuredInput={state}
            requestKey={requestKey}
            onStructuredResponse={respond}
            {...(compactMode && EMBEDDED)}
          />
        </InputErrorBoundary>
      </div>
    </div>
  );
});
