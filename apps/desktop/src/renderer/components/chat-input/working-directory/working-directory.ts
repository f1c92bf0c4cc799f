/*
 * Works out from plain paths what the folder controls show: a short form, the order of the recent
 * list, and whether there is a choice to name or reset. Nothing is stored here.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { getPathBasename } from '../../../lib/platform.ts';

export interface SelectionFlags {
  hasFolder: boolean;
  folderName?: string;
  showReset: boolean;
}

/**
 * A common prefix is not enough. With the home `/home/ada`, the path `/home/adam` leaves `m`,
 * which is neither a separator nor the end.
 */
const isAtHome = (path: string, homeDir: string): boolean =>
  homeDir !== '' && path.startsWith(homeDir) && /^(?:[\\/]|$)/.test(path.slice(homeDir.length));

/**
 * `/home/ada/code` becomes `~/code`; the home directory becomes `~`, with or without a closing
 * separator.
 */
export const shortenPath = (path: string, homeDir: string): string =>
  isAtHome(path, homeDir) ? `~${path.slice(homeDir.length).replace(/^[\\/]$/, '')}` : path;

/** "in code/app" for a folder in the home directory, "in /opt/tools" for any other. */
export function formatPathForDisplay(path: string | undefined, homeDir: string): string {
  if (!path) return '';
  const separator = homeDir.includes('\\') ? '\\' : '/';
  // The added 1 skips the separator after the home directory. For the home directory itself
  // nothing is left, and the separator stands for it.
  const place = isAtHome(path, homeDir) ? path.slice(homeDir.length + 1) || separator : path;
  return i18n.t('composer.inFolder', { place });
}

export function deriveSortedRecent(recentDirs: readonly string[], workingDirectory?: string): string[] {
  const nameOf = (path: string) => getPathBasename(path).toLowerCase();
  // Sorts a copy, since the order of `recentDirs` tells which folder was used last.
  return recentDirs.filter((path) => path !== workingDirectory).toSorted((a, b) => nameOf(a).localeCompare(nameOf(b)));
}

export function deriveSelectionFlags(workingDirectory?: string, sessionFolderPath?: string): SelectionFlags {
  // Working in the session's own folder counts as having chosen none.
  const hasFolder = Boolean(workingDirectory) && workingDirectory !== sessionFolderPath;
  return {
    hasFolder,
    folderName: hasFolder ? getPathBasename(workingDirectory ?? '') || undefined : undefined,
    showReset: hasFolder && Boolean(sessionFolderPath),
  };
}
