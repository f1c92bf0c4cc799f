/*
 * Turns the app's workspaces into rows for the switcher, each with its state and the actions it
 * allows. Unread flags come from the desktop API, first by a request and then by pushed changes.
 * The active workspace takes its problem from the facts passed in, while the others are judged by
 * useRemoteHealth, which starts its tests when a list using these choices mounts.
 */
import { useSetAtom } from 'jotai';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { workspaceCreationAtom } from '../../../atoms/shell.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useWorkspaceRemoval } from '../../../hooks/use-workspace-removal.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { showFailure } from '../../ui/show-failure.ts';
import { toast } from '../../ui/toaster.tsx';
import { useRemoteHealth } from './use-remote-health.ts';

/** What the switcher knows while its list is closed. */
export interface SwitcherFacts {
  /** By workspace id. */
  unread: Readonly<Record<string, boolean>>;
  /**
   * A translation key for the problem of the active workspace's connection, absent while there is
   * none.
   */
  activeProblemKey?: string;
}

export function useUnreadWorkspaces(): SwitcherFacts['unread'] {
  const [unread, setUnread] = useState<SwitcherFacts['unread']>({});
  useEffect(() => {
    // Set by the first pushed summary. The answer to the initial request may arrive after it and
    // would then put older flags back, so it is ignored.
    let isOvertaken = false;
    desktopApi()
      .getUnreadSummary()
      .then((summary) => isOvertaken || setUnread(summary.hasUnreadByWorkspace))
      .catch(() => undefined);
    // What the subscription returns becomes the effect's cleanup and ends it on unmount.
    return desktopApi().onUnreadSummaryChanged((summary) => {
      isOvertaken = true;
      setUnread(summary.hasUnreadByWorkspace);
    });
  }, []);
  return unread;
}

/** The rows of an open list, with what can be done to each. */
export function useWorkspaceChoices({ unread, activeProblemKey }: SwitcherFacts) {
  const { t } = useTranslation();
  const { workspaces, activeWorkspaceId, onSelectWorkspace } = useAppShellContext();
  const showCreation = useSetAtom(workspaceCreationAtom);
  const healthOf = useRemoteHealth(workspaces.filter(({ id }) => id !== activeWorkspaceId));

  const remove = useWorkspaceRemoval();
  const choices = workspaces.map((workspace) => {
    const isActive = workspace.id === activeWorkspaceId;
    // 'checking' isn't a problem, so a row can be opened before its server has answered.
    const ownProblemKey = healthOf(workspace) === 'error' ? 'toast.disconnected' : undefined;
    const problemKey = isActive ? activeProblemKey : ownProblemKey;
    // Opens the workspace if nothing is wrong. A remote one with a problem leads to the reconnect
    // dialog instead, and a local one just reports the problem. With a problem, inNewWindow has no
    // effect.
    const open = (inNewWindow: boolean) => {
      if (!problemKey) onSelectWorkspace(workspace.id, { inNewWindow }).catch(showFailure);
      else if (workspace.remoteServer) showCreation({ reconnectWorkspace: workspace });
      else toast.error(t(problemKey), { description: workspace.name });
    };
    const hasUnread = unread[workspace.id] === true;
    return {
      workspace,
      isActive,
      problemKey,
      hasUnread,
      open,
      remove: remove && !isActive ? () => remove(workspace) : undefined,
    };
  });
  return { choices, add: () => showCreation({}) };
}

export type WorkspaceChoice = ReturnType<typeof useWorkspaceChoices>['choices'][number];
