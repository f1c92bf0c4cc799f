/*
 * Combines the recent folders, the home directory, the git branch and the directory picker into
 * one state for the folder controls. The chosen folder is not held here: a choice is reported to
 * the caller and comes back as `workingDirectory`. Only the recent list is state, a copy of what
 * is in storage.
 */
import { useState } from 'react';
import { useDirectoryPicker, type DirectoryPicker } from '../../../hooks/desktop/use-directory-picker.ts';
import { useAnswer, useAnswerFor } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { addRecentWorkingDir, getRecentWorkingDirs, removeRecentWorkingDir } from './recent-working-dirs.ts';
import { deriveSelectionFlags, deriveSortedRecent, type SelectionFlags } from './working-directory.ts';

export interface WorkingDirectoryInput {
  workingDirectory?: string;
  onWorkingDirectoryChange: (path: string) => void;
  /** The session's own folder, which a reset leads back to. */
  sessionFolderPath?: string;
  workspaceId?: string;
}

export interface WorkingDirectoryState extends SelectionFlags {
  homeDir: string;
  gitBranch: string | null;
  sortedRecent: string[];
  reload: () => void;
  selectRecent: (path: string) => void;
  removeRecent: (path: string) => void;
  picker: DirectoryPicker;
  reset: () => void;
}

/**
 * Empty until the answer has come. The path helpers take an empty home as unknown and show full
 * paths.
 */
export const useHomeDir = (): string => useAnswer(() => desktopApi().getHomeDir()).value ?? '';

/** The folder that an agent works in, and the folders that were chosen before. */
export function useWorkingDirectory(input: WorkingDirectoryInput): WorkingDirectoryState {
  const { workingDirectory, onWorkingDirectoryChange, sessionFolderPath, workspaceId } = input;
  // Read once at mount; later changes made elsewhere come in only through `reload`.
  const [recentDirs, setRecentDirs] = useState(() => getRecentWorkingDirs(workspaceId));
  const homeDir = useHomeDir();
  const gitBranch = useAnswerFor(workingDirectory || undefined, (path) => desktopApi().getGitBranch(path)) ?? null;
  // Recent folders and those from the picker both pass through here, so either becomes the latest
  // entry of the list.
  const select = (path: string) => {
    setRecentDirs(addRecentWorkingDir(path, workspaceId));
    onWorkingDirectoryChange(path);
  };
  const picker = useDirectoryPicker(select);
  return {
    ...deriveSelectionFlags(workingDirectory, sessionFolderPath),
    homeDir,
    gitBranch,
    sortedRecent: deriveSortedRecent(recentDirs, workingDirectory),
    reload: () => setRecentDirs(getRecentWorkingDirs(workspaceId)),
    selectRecent: select,
    // Only forgets the entry; the folder in use stays as it is.
    removeRecent: (path) => setRecentDirs(removeRecentWorkingDir(path, workspaceId)),
    picker,
    // Goes past `select`, so the session's own folder does not enter the recent list. Without such
    // a folder nothing happens.
    reset: () => sessionFolderPath && onWorkingDirectoryChange(sessionFolderPath),
  };
}
