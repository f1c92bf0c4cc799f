/*
 * Supplies the folders and projects of the active workspace as places for a session, and the
 * handlers for editing those folders. Both hooks read the workspace from the shell context, so
 * they follow a switch to another one.
 */
import { useSetAtom } from 'jotai';
import { useMemo } from 'react';
import { folderDeletionAtom } from '../../../atoms/shell.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useFolders, useProjects } from '../../../hooks/use-workspace-entities.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { useFolderEditing } from '../../entities/use-folder-editing.tsx';

/** Where a session can be put. */
export function useSessionPlaces() {
  const { activeWorkspaceId } = useAppShellContext();
  const { projects: loaded } = useProjects(activeWorkspaceId);
  const { folders } = useFolders(activeWorkspaceId);
  // The memo keeps the same array of configs until the loaded list changes.
  return { folders, projects: useMemo(() => loaded.map(({ config }) => config), [loaded]) };
}

export function useSessionFolderEditing() {
  const { activeWorkspaceId } = useAppShellContext();
  // Creating and renaming call the desktop API directly, while a removal only sets this atom.
  const askToRemove = useSetAtom(folderDeletionAtom);
  return useFolderEditing({
    create: (name) => desktopApi().createFolder(activeWorkspaceId, { name }),
    rename: (id, name) => desktopApi().updateFolder(activeWorkspaceId, id, { name }),
    askToRemove,
  });
}
