/*
 * Reads the folders and projects of the active workspace, and supplies the calls that create,
 * rename and delete its folders. Both hooks take the workspace from the app shell, so after a
 * switch they work on the new one.
 */
import { useMemo } from 'react';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useFolders, useProjects } from '../../../hooks/use-workspace-entities.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { useFolderEditing } from '../../entities/use-folder-editing.tsx';

/** Where a session can be put. */
export function useSessionPlaces() {
  const { activeWorkspaceId } = useAppShellContext();
  const { projects: loaded } = useProjects(activeWorkspaceId);
  const { folders } = useFolders(activeWorkspaceId);
  // Memoized so that the projects stay the same array until the loaded list changes.
  return { folders, projects: useMemo(() => loaded.map(({ config }) => config), [loaded]) };
}

export function useSessionFolderEditing() {
  const { activeWorkspaceId } = useAppShellContext();
  return useFolderEditing({
    create: (name) => desktopApi().createFolder(activeWorkspaceId, { name }),
    rename: (id, name) => desktopApi().updateFolder(activeWorkspaceId, id, { name }),
    remove: (id) => desktopApi().deleteFolder(activeWorkspaceId, id),
  });
}
