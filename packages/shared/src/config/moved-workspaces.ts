import { existsSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { readSessionHeader } from '../sessions/format/jsonl.ts';
import { getSessionFilePath } from '../sessions/paths.ts';
import { expandPath } from '../utils/paths.ts';
import { isValidWorkspace, loadWorkspaceConfig } from '../workspaces/config.ts';
import { listRecords } from '../workspaces/records.ts';
import type { FolderNote, Workspace } from './types.ts';

/** The last few say where they lay as well as thousands do. */
const CHATS_ASKED = 5;

const statOf = (path: string) => statSync(path, { bigint: true, throwIfNoEntry: false });

/** The same for a folder that is moved on its drive; another for what is put in its place. */
function identityOf(folder: string): string | undefined {
  const stats = statOf(folder);
  return stats && `${stats.ino} ${stats.birthtimeMs}`;
}

/** The folder that the drive hangs in; the folder itself for one that is missing. */
function driveOf(folder: string): string {
  const above = dirname(folder);
  return above === folder || statOf(above)?.dev !== statOf(folder)?.dev ? folder : driveOf(above);
}

/** Wherever it lies now. */
export const isFolderOf = ({ folder }: Workspace, rootPath: string): boolean =>
  folder !== undefined && folder.identity === identityOf(rootPath);

export function noteFolder(rootPath: string): FolderNote | undefined {
  const id: unknown = loadWorkspaceConfig(rootPath)?.id;
  const identity = identityOf(rootPath);
  return typeof id === 'string' && identity ? { id, identity, drive: driveOf(rootPath) } : undefined;
}

/** Of an entry that no version has noted the folder of, its chats still tell where they were saved. */
function layAt(rootPath: string, chats: readonly string[], place: string): boolean {
  const headers = chats.slice(-CHATS_ASKED).map((id) => readSessionHeader(getSessionFilePath(rootPath, id)));
  return headers.some((header) => header && expandPath(header.workspaceRootPath) === place);
}

/** Whether the workspace has left its place, and not only gone with its drive. */
function hasLeft({ rootPath: place, folder: noted }: Workspace, found: FolderNote, chats: readonly string[]): boolean {
  if (noted && noted.identity === identityOf(place)) return false;
  if (noted?.identity === found.identity) return true;
  // A fresh clone has the same id and no chats.
  if (chats.length === 0) return false;
  if (isValidWorkspace(place)) {
    const id = loadWorkspaceConfig(place)?.id;
    // A workspace that can't be read may be this very one.
    if (id !== found.id) return id !== undefined;
    const there = listRecords(place, 'session');
    return !chats.some((chat) => there.includes(chat));
  }
  const drive = noted?.drive ?? dirname(place);
  return existsSync(dirname(place)) && existsSync(drive) && (!noted || driveOf(drive) === drive);
}

/** The listed workspace that the folder is, moved here from where the list has it. */
export function findMoved(workspaces: readonly Workspace[], rootPath: string): Workspace | undefined {
  const found = noteFolder(rootPath);
  if (!found) return undefined;
  const chats = listRecords(rootPath, 'session');
  return workspaces.find((entry) => {
    const { folder, remoteServer, rootPath: place } = entry;
    const isSame = folder ? folder.id === found.id : layAt(rootPath, chats, place);
    return isSame && !remoteServer && hasLeft(entry, found, chats);
  });
}
