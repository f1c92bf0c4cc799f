import { cn, CHAT_LAYOUT } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { useTranslation } from 'react-i18next';
import type { Session } from '../../../shared/types.ts';
import { pendingCredentialsAtom, pendingPermissionsAtom, sessionOptionsAtom } from '../../atoms/session-requests.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { usePanel } from '../../context/PanelContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';
import { defaultSessionOptions } from '../../lib/sessions/session-options.ts';
import { InputContainer } from '../chat-input/InputContainer.tsx';
import { InputErrorBoundary } from '../chat-input/InputErrorBoundary.tsx';
import { CompactPermissionModeSelector } from '../chat-input/pickers/CompactPermissionModeSelector.tsx';
import { ModelMenu } from '../chat-input/pickers/ModelMenu.tsx';
import { PermissionModeDropdown } from '../chat-input/pickers/PermissionModeDropdown.tsx';
import { usePlanApproval } from '../chat-input/plan/use-plan-approval.ts';
import { useRequestedChanges } from '../chat-input/plan/use-requested-changes.ts';
import type { StructuredInputState, StructuredResponse } from '../chat-input/requests/structured-input.ts';
import { WorkingDirectorySelector } from '../chat-input/working-directory/WorkingDirectorySelector.tsx';

/** The request that the user answers next; a permission goes before a credential. */
function useStructuredInput({ id: sessionId, messages }: Session) {
  const { onRespondToPermission, onRespondToCredential } = useAppShellContext();
  const permission = useAtomValue(pendingPermissionsAtom).get(sessionId)?.[0];
  const credential = useAtomValue(pendingCredentialsAtom).get(sessionId)?.[0];
  const changes = useRequestedChanges(messages, permission);
  let state: StructuredInputState | undefined;
  if (permission?.type === 'admin_approval') state = { type: 'admin_approval', data: permission };
  else if (permission) state = { type: 'permission', data: permission, changes };
  else if (credential) state = { type: 'credential', data: credential };

  const respond = (response: StructuredResponse) => {
    let answer: Promise<void> | undefined;
    if (response.type === 'permission' && permission) {
      answer = onRespondToPermission(sessionId, permission.requestId, response.allowed, response.alwaysAllow);
    } else if (response.type === 'admin_approval' && permission) {
      const { approved, rememberForMinutes } = response;
      answer = onRespondToPermission(sessionId, permission.requestId, approved, false, { rememberForMinutes });
    } else if (response.type === 'credential' && credential) {
      answer = onRespondToCredential(sessionId, credential.requestId, response);
    }
    answer?.catch(reportError);
  };
  return { state, respond, requestKey: permission?.requestId ?? credential?.requestId };
}

interface ChatInputZoneProps {
  session: Session;
  onSubmit: (
    message: string,
    attachments?: Parameters<ReturnType<typeof useAppShellContext>['onSendMessage']>[2],
  ) => void;
  onStop: () => void;
  isEscapeArmed: boolean;
}

export function ChatInputZone({ session, onSubmit, onStop, isEscapeArmed }: ChatInputZoneProps) {
  const { t } = useTranslation();
  const { id, workspaceId } = session;
  const shell = useAppShellContext();
  const { isFocusedPanel } = usePanel();
  const { permissionMode, thinkingLevel } = useAtomValue(sessionOptionsAtom).get(id) ?? defaultSessionOptions;
  const { state, respond, requestKey } = useStructuredInput(session);
  const changeMode = (mode: typeof permissionMode) => shell.onSessionOptionsChange(id, { permissionMode: mode });
  const setDraft = (text: string) => {
    shell.onInputChange(id, text);
    window.dispatchEvent(new CustomEvent('velto:restore-input', { detail: { sessionId: id, text } }));
  };
  const clearDraft = () => {
    shell.onInputChange(id, '');
    shell.onAttachmentsChange(id, []);
  };
  usePlanApproval({
    sessionId: id,
    permissionMode,
    onPermissionModeChange: changeMode,
    onSubmit,
    takeDraft: () => {
      const draft = shell.getDraft(id);
      setDraft('');
      return draft;
    },
    putBackDraft: setDraft,
  });
  const ModeSelector = shell.isCompactMode ? CompactPermissionModeSelector : PermissionModeDropdown;
  return (
    // The gutter of the conversation's scroll bar, so that both keep one axis.
    <div className="relative shrink-0 overflow-hidden pt-1 pb-4 [scrollbar-gutter:stable_both-edges] max-md:pb-2.5">
      <div className={cn('mx-auto w-full px-6 max-md:px-2.5', CHAT_LAYOUT.maxWidth)}>
        <InputErrorBoundary sessionId={id} resetKey={`${id}::${state?.type ?? 'freeform'}`} onClearDraft={clearDraft}>
          <InputContainer
            sessionId={id}
            isFocusedPanel={isFocusedPanel}
            permissionMode={permissionMode}
            structuredInput={state}
            requestKey={requestKey}
            onStructuredResponse={respond}
            onSubmit={onSubmit}
            onStop={onStop}
            isProcessing={session.isProcessing}
            placeholder={t(session.messages.length > 0 ? 'chat.placeholderReply' : 'chat.placeholderStart')}
            initialValue={shell.getDraft(id)}
            onInputChange={(text) => shell.onInputChange(id, text)}
            loadAttachments={() => shell.hydrateDraftAttachments(id)}
            onAttachmentsChange={(attachments) => shell.onAttachmentsChange(id, attachments)}
            sendMessageKey={shell.sendMessageKey}
            autoFocus={isFocusedPanel && !shell.isCompactMode}
            leadingControls={
              <>
                <ModeSelector permissionMode={permissionMode} onPermissionModeChange={changeMode} />
                <WorkingDirectorySelector
                  isEmptySession={session.messages.length === 0}
                  workingDirectory={session.workingDirectory}
                  sessionFolderPath={session.sessionFolderPath}
                  workspaceId={shell.activeWorkspaceId}
                  onWorkingDirectoryChange={(dir) =>
                    void desktopApi().sessionCommand(id, { type: 'updateWorkingDirectory', dir }).catch(reportError)
                  }
                />
              </>
            }
            trailingControls={
              isEscapeArmed ? (
                <span role="status" className="text-faint px-2 text-sm">
                  {t('toolbar.escapeToInterrupt')}
                </span>
              ) : (
                <ModelMenu
                  connectionSlug={session.llmConnection}
                  isEmptySession={session.messages.length === 0}
                  currentModel={session.model}
                  onModelChange={(model, slug) =>
                    void desktopApi().setSessionModel(id, workspaceId, model, slug).catch(reportError)
                  }
                  thinkingLevel={thinkingLevel}
                  onThinkingLevelChange={(level) => shell.onSessionOptionsChange(id, { thinkingLevel: level })}
                />
              )
            }
          />
        </InputErrorBoundary>
      </div>
    </div>
  );
}
