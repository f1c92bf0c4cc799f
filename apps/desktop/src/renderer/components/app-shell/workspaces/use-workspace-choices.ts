import type { TransportConnectionState } from '@velto/shared/protocol/connection';
import { useSetAtom } from 'jotai';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { workspaceCreationAtom } from '../../../atoms/shell.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { toast } from '../../ui/toaster.tsx';
import { showFailure } from '../../window/show-failure.ts';
import { useRemoteHealth } from './use-remote-health.ts';
import { useWorkspaceRemoval } from './use-workspace-removal.ts';

/** What the switcher knows while its list is closed. */
export interface SwitcherFacts {
  /** By workspace id. */
  unread: Readonly<Record<string, boolean>>;
  activeProblemKey?: string;
}

/** Why the window's own workspace counts as disconnected, if it does. */
export function getLinkProblemKey(link: TransportConnectionState | null): string | undefined {
  if (link?.mode !== 'remote' || ['connected', 'connecting', 'idle'].includes(link.status)) return undefined;
  const kind = link.lastError?.kind;
  if (kind === 'auth') return 'toast.authenticationFailed';
  return kind === 'timeout' || kind === 'network' ? 'toast.serverUnreachable' : 'toast.disconnected';
}

export function useUnreadWorkspaces(): SwitcherFacts['unread'] {
  const [unread, setUnread] = useState<SwitcherFacts['unread']>({});
  useEffect(() => {
    let isOvertaken = false;
    desktopApi()
      .getUnreadSummary()
      .then((summary) => isOvertaken || setUnread(summary.hasUnreadByWorkspace))
      .catch(() => undefined);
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
    const ownProblemKey = healthOf(workspace) === 'error' ? 'toast.disconnected' : undefined;
    const problemKey = isActive ? activeProblemKey : ownProblemKey;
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
      remove: () => remove(workspace),
    };
  });
  return { choices, add: () => showCreation({}) };
}

export type WorkspaceChoice = ReturnType<typeof useWorkspaceChoices>['choices'][number];
