import type { FileAttachment } from '@velto/shared/config/types';
import { desktopApi } from '../desktop-api.ts';
import { ownWorkspaceId } from '../navigation/window-address.ts';
import { get, KEYS, set } from '../storage.ts';

const MOST_FILES = 200;

const getChosen = () => get<string[]>(KEYS.chosenFiles, [], ownWorkspaceId());

/** Remembers a file of this machine that its user has attached in the window's workspace. */
export function noteChosenFile(path: string): void {
  const others = getChosen().filter((other) => other !== path);
  set(KEYS.chosenFiles, [...others, path].slice(-MOST_FILES), ownWorkspaceId());
}

export const isChosenFile = (path: string): boolean => getChosen().includes(path);

/**
 * Reads a file that the workspace names: in its list of files, or in a draft. On a remote server others write these,
 * and a path of theirs would otherwise attach any file of this machine, under whatever name they gave it.
 */
export async function readWorkspaceFile(path: string): Promise<FileAttachment | null> {
  const { getTransportConnectionState, readStoredAttachment, readUserAttachment } = desktopApi();
  const { mode } = await getTransportConnectionState();
  return mode === 'remote' ? readStoredAttachment(path) : readUserAttachment(path);
}
