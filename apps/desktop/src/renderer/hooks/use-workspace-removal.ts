import type { Workspace } from '@velto/shared/config/types';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { confirm } from '../components/ui/confirm.ts';
import { showFailure } from '../components/ui/show-failure.ts';
import { withToastAfterReload } from '../components/ui/toast-after-reload.ts';
import { toast } from '../components/ui/toaster.tsx';
import { useAppShellContext } from '../context/AppShellContext.tsx';
import { desktopApi } from '../lib/desktop-api.ts';
import * as storage from '../lib/storage.ts';

/** Only the other windows hear of a write to the browser's store. */
function tellOtherWindows(id: string): void {
  storage.set(storage.KEYS.removedWorkspace, id);
  storage.remove(storage.KEYS.removedWorkspace);
}

/**
 * Asks, takes a workspace off the list, and only then leaves it: leaving loads the page anew. Undefined in a thin
 * client, whose server keeps the list.
 */
export function useWorkspaceRemoval(): ((workspace: Workspace) => void) | undefined {
  const { t } = useTranslation();
  const { workspaces, activeWorkspaceId, onSelectWorkspace, onRefreshWorkspaces } = useAppShellContext();
  const remove = async (id: string, name: string) => {
    const other = workspaces.find((workspace) => workspace.id !== id);
    if (!other) return void toast.error(t('toast.cannotRemoveOnlyWorkspace'));
    const question = {
      title: t('dialog.deleteEntity.title', { name }),
      description: t('settings.workspace.removeDesc'),
    };
    if (!(await confirm({ ...question, confirmLabel: t('common.delete'), destructive: true }))) return;
    if (!(await desktopApi().removeWorkspace(id))) return void toast.error(t('toast.actionFailed'));
    tellOtherWindows(id);
    window.dispatchEvent(new CustomEvent('velto:workspace-deleted', { detail: { id } }));
    const done = t('toast.removedWorkspace', { name });
    if (id === activeWorkspaceId) return withToastAfterReload(done, () => onSelectWorkspace(other.id));
    toast.success(done);
    await onRefreshWorkspaces();
  };
  if (desktopApi().isThinClient()) return undefined;
  return ({ id, name }) => void remove(id, name || t('settings.workspace.untitled')).catch(showFailure);
}

/** Once in a window: follows a removal in another one. */
export function useRemovedWorkspaces(): void {
  const { workspaces, activeWorkspaceId, onSelectWorkspace, onRefreshWorkspaces } = useAppShellContext();
  useEffect(() => {
    const follow = ({ key, newValue }: StorageEvent) => {
      if (!key?.endsWith(storage.KEYS.removedWorkspace) || !newValue) return;
      const removedId: unknown = JSON.parse(newValue);
      const next = removedId === activeWorkspaceId && workspaces.find(({ id }) => id !== removedId);
      (next ? onSelectWorkspace(next.id) : onRefreshWorkspaces()).catch(showFailure);
    };
    window.addEventListener('storage', follow);
    return () => window.removeEventListener('storage', follow);
  }, [workspaces, activeWorkspaceId, onSelectWorkspace, onRefreshWorkspaces]);
}
