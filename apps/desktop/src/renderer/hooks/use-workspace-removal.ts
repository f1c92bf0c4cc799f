/*
 * Gives a component the function that removes a workspace, from the question to the closing toast.
 * The way out depends on whether the workspace is the active one: if so, the window moves to
 * another, otherwise it only refreshes its list.
 */
import type { Workspace } from '@velto/shared/config/types';
import { useTranslation } from 'react-i18next';
import { confirm } from '../components/ui/confirm.ts';
import { showFailure } from '../components/ui/show-failure.ts';
import { withToastAfterReload } from '../components/ui/toast-after-reload.ts';
import { toast } from '../components/ui/toaster.tsx';
import { useAppShellContext } from '../context/AppShellContext.tsx';
import { desktopApi } from '../lib/desktop-api.ts';

/** This window leaves them with a word about it. */
export const removedHere: Set<string> = new Set();

/**
 * Asks, takes a workspace off the list, and only then leaves it: leaving loads the page anew. Undefined in a thin
 * client, whose server keeps the list.
 */
export function useWorkspaceRemoval(): ((workspace: Workspace) => void) | undefined {
  const { t } = useTranslation();
  const { workspaces, activeWorkspaceId, onSelectWorkspace, onRefreshWorkspaces } = useAppShellContext();
  const remove = async (id: string, name: string) => {
    // Serves twice: it proves that this isn't the only workspace, and it is where the window goes
    // if the active one is removed.
    const other = workspaces.find((workspace) => workspace.id !== id);
    if (!other) return void toast.error(t('toast.cannotRemoveOnlyWorkspace'));
    const question = {
      title: t('dialog.deleteEntity.title', { name }),
      description: t('settings.workspace.removeDesc'),
    };
    if (!(await confirm({ ...question, confirmLabel: t('common.delete'), destructive: true }))) return;
    // Marked before the request, so that the id is already in the set while the answer is pending.
    // An answer of false takes it out again.
    removedHere.add(id);
    if (!(await desktopApi().removeWorkspace(id))) {
      removedHere.delete(id);
      return void toast.error(t('toast.actionFailed'));
    }
    window.dispatchEvent(new CustomEvent('velto:workspace-deleted', { detail: { id } }));
    const done = t('toast.removedWorkspace', { name });
    // A toast shown now would be lost with the page, so it is handed over to be shown after the
    // reload.
    if (id === activeWorkspaceId) return withToastAfterReload(done, () => onSelectWorkspace(other.id));
    toast.success(done);
    await onRefreshWorkspaces();
  };
  if (desktopApi().isThinClient()) return undefined;
  return ({ id, name }) => void remove(id, name || t('settings.workspace.untitled')).catch(showFailure);
}
