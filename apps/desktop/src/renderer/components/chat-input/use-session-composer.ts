/*
 * Builds the props of the composer in two layers. The first needs no more than a draft id: it ties
 * text and attachments to the shell's drafts and lists what can be mentioned. The second spreads
 * the first and adds what belongs to an existing session, such as its model, folder, sources,
 * labels and status. Changes go out through the desktop API or the shell's callbacks. What is
 * displayed is read from `session` on each render, so a change shows once the session itself has
 * changed.
 */
import { isSessionConnectionUnavailable } from '@velto/shared/config/llm/llm-connections';
import { parseLabelEntry } from '@velto/shared/labels/values';
import type { LoadedSkill } from '@velto/shared/skills/types';
import { useAtomValue, useSetAtom } from 'jotai';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Session } from '../../../shared/types.ts';
import { addedLabelAtom } from '../../atoms/overlays.ts';
import { colleaguesAtom } from '../../atoms/entities/workspace-entities.ts';
import { newLabelAtom } from '../../atoms/shell.ts';
import { useAppShellContext, useSessionOptionsFor } from '../../context/AppShellContext.tsx';
import { usePanel } from '../../context/PanelContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { showDraft, showFiles } from '../../lib/drafts/show-draft.ts';
import { reportError } from '../../lib/error-reporter.ts';
import { useLatest } from '../../lib/use-latest.ts';
import { useSessionStatuses } from '../entities/statuses/session-status.tsx';
import { toast } from '../ui/toaster.tsx';
import type { FreeFormInputProps } from './composer/composer-props.ts';
import { failWith } from '../ui/show-failure.ts';

/** A project folder brings skills of its own. */
function useSkillsOfFolder(folder?: string): LoadedSkill[] {
  const { skills, activeWorkspaceId } = useAppShellContext();
  // Kept together with its folder, so that the render can tell whether the answer belongs to the
  // folder it is asked for now.
  const [found, setFound] = useState<{ folder: string; skills: LoadedSkill[] }>();
  useEffect(() => {
    // Without a folder nothing is requested, and the workspace's own list is returned below.
    if (!folder) return undefined;
    let isCurrent = true;
    desktopApi()
      .getSkills(activeWorkspaceId, folder)
      .then((all) => isCurrent && setFound({ folder, skills: all }), reportError);
    // Drops an answer that comes after the folder, the workspace or its list has changed. Without
    // this, a slow reply for an earlier folder could replace the one for the present folder.
    return () => {
      isCurrent = false;
    };
    // The workspace's list is among these because its changes are this list's too.
  }, [activeWorkspaceId, folder, skills]);
  // The workspace's skills stand in until the folder's have come, and also when the request
  // failed. If the last answer was for `/a` and the folder is now `/b`, it is passed over. When
  // only `skills` changes, the last answer for the same folder stays until the new one arrives.
  return found && found.folder === folder ? found.skills : skills;
}

/**
 * What a composer of this window gets whether or not its chat exists yet: its stored draft and what can be mentioned.
 * A field whose text is kept elsewhere begins with `ownText`, which the draft must not replace.
 */
export function useWorkspaceComposer(draftId: string, workingDirectory?: string, ownText?: string) {
  const shell = useAppShellContext();
  const { isFocusedPanel } = usePanel();
  const { getDraft } = shell;
  // The field may have begun with another chat's draft, or before the stored ones had come.
  const hasDraft = ownText === undefined;
  useEffect(() => {
    if (hasDraft) showDraft(draftId, getDraft(draftId));
  }, [draftId, getDraft, hasDraft]);
  return {
    sessionId: draftId,
    workspaceId: shell.activeWorkspaceId,
    isFocusedPanel,
    sendMessageKey: shell.sendMessageKey,
    compactMode: shell.isCompactMode,
    enableCompactModelPicker: shell.isCompactMode,
    initialValue: ownText ?? getDraft(draftId),
    // Every edit goes two ways under the same id: to the shell, which keeps the draft, and to
    // `showDraft`, which the effect above also uses when the id changes.
    onInputChange(text) {
      shell.onInputChange(draftId, text);
      showDraft(draftId, text);
    },
    loadAttachments: () => shell.hydrateDraftAttachments(draftId),
    // Attachments take the same two ways as the text.
    onAttachmentsChange(attachments) {
      shell.onAttachmentsChange(draftId, attachments);
      showFiles(draftId, attachments);
    },
    workingDirectory,
    skills: useSkillsOfFolder(workingDirectory),
    sources: shell.enabledSources,
    colleagues: useAtomValue(colleaguesAtom),
    labels: shell.labels,
    sessionStatuses: useSessionStatuses(),
  } satisfies Partial<FreeFormInputProps>;
}

/** Ties the composer's controls to a chat. */
export function useSessionComposer(session: Session) {
  const { t } = useTranslation();
  const shell = useAppShellContext();
  const setAddedLabel = useSetAtom(addedLabelAtom);
  const askForLabel = useSetAtom(newLabelAtom);
  const { id, workspaceId, labels = [], tokenUsage } = session;
  const { options, setOptions, setPermissionMode } = useSessionOptionsFor(id);
  const fail = (error: unknown) => failWith(t('toast.actionFailed'))(error);
  // The agent can set some while the user names a new one.
  const latestLabels = useLatest(labels);
  // Serves both a label picked from the list and one that was just created. An entry can hold more
  // than a bare id, so it is parsed before the comparison, and a label that is already applied is
  // not added twice. The atom is set in either case.
  const addLabel = (labelId: string) => {
    setAddedLabel({ sessionId: id, labelId });
    const isApplied = latestLabels().some((entry) => parseLabelEntry(entry).id === labelId);
    if (!isApplied) shell.onSessionLabelsChange(id, [...latestLabels(), labelId]);
  };
  return {
    ...useWorkspaceComposer(id, session.workingDirectory),
    isProcessing: session.isProcessing,
    isEmptySession: session.messages.length === 0 && !session.messageCount,
    permissionMode: options.permissionMode,
    onPermissionModeChange: setPermissionMode,
    thinkingLevel: options.thinkingLevel,
    onThinkingLevelChange: (thinkingLevel) => setOptions({ thinkingLevel }),
    currentModel: session.model,
    currentConnection: session.llmConnection,
    connectionUnavailable:
      shell.llmConnections.length > 0 && isSessionConnectionUnavailable(session.llmConnection, shell.llmConnections),
    // The caller can wait for this one: it resolves once the connection is set and rejects if that
    // failed, after the user has been told. The changes of model and folder below deal with their
    // failures themselves and give the caller nothing to wait for.
    async onConnectionChange(connectionSlug) {
      try {
        await desktopApi().sessionCommand(id, { type: 'setConnection', connectionSlug });
      } catch (error) {
        fail(error);
        // The old connection must not get the new one's model.
        throw error;
      }
    },
    onModelChange: (model, slug) => void desktopApi().setSessionModel(id, workspaceId, model, slug).catch(fail),
    contextStatus: {
      isCompacting: session.currentStatus?.statusType === 'compacting',
      inputTokens: tokenUsage?.inputTokens,
      contextWindow: tokenUsage?.contextWindow,
    },
    sessionFolderPath: session.sessionFolderPath,
    onWorkingDirectoryChange: (dir) =>
      void desktopApi().sessionCommand(id, { type: 'updateWorkingDirectory', dir }).catch(fail),
    enabledSourceSlugs: session.enabledSourceSlugs,
    onSourcesChange(slugs) {
      // True if at least one slug is new: with `a` enabled, choosing `a` and `b` counts as adding,
      // while choosing none does not. If the session has no list yet, each chosen slug is new. The
      // notice appears only for an addition during a running answer; the change itself is passed
      // on in every case.
      const isAdded = slugs.some((slug) => !session.enabledSourceSlugs?.includes(slug));
      if (isAdded && session.isProcessing) toast.info(t('composer.sourceNextAnswer'), { id: 'source-next-answer' });
      return shell.onSessionSourcesChange(id, slugs);
    },
    sessionLabels: labels,
    onLabelAdd: addLabel,
    // Only leaves a request in the atom. `addLabel` is called later, possibly many renders after
    // this one, which is why it reads the labels through `latestLabels`.
    onAddLabel: (name) => askForLabel({ name, onCreated: addLabel }),
    currentSessionStatus: session.sessionStatus ?? 'todo',
    onSessionStatusChange: (statusId) => shell.onSessionStatusChange(id, statusId),
  } satisfies Partial<FreeFormInputProps>;
}
