import { constants, copyFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { makeFolder } from './make-folder.ts';
import { unasked } from './awaited-writes.ts';
import { saveTextFile } from './file-queue.ts';
import { readTextFile, safeJsonParse } from './files.ts';

/** A user's file that could not be used and had to be replaced. */
interface SetAsideFile {
  path: string;
  /** Holds its old content. */
  copy: string;
  /** What is used instead. */
  backup?: string;
}

const setAsideFiles: SetAsideFile[] = [];

/** What this process replaced. The user must hear of it, or they take their settings for lost. */
export function getSetAsideFiles(): readonly SetAsideFile[] {
  return setAsideFiles;
}

/** A server without windows has only its log to tell it. */
export function noteSetAsideFile(file: SetAsideFile): void {
  const { path, copy, backup } = file;
  if (setAsideFiles.some((known) => known.copy === copy)) return;
  setAsideFiles.push(file);
  console.warn(
    `[storage] ${path} could not be used and is being replaced; its old content is in ${copy}${backup ? `, and ${backup} takes its place` : ''}`,
  );
}

/**
 * Writes a user's JSON file whole. A file that its reader can't use reads as empty or default, so without the copy
 * one typo and one later save would cost the user everything in it.
 */
export function writeJsonFile(
  path: string,
  value: unknown,
  isUsable: (stored: unknown) => boolean,
  backup?: string,
): void {
  makeFolder(dirname(path));
  keepUnreadableCopy(path, isUsable, backup);
  saveTextFile(path, JSON.stringify(value, null, 2));
}

/** For what reading renews or completes in a file: where that can't be written, the content is as good as elsewhere. */
export function trySaving(save: () => void): void {
  try {
    unasked(save);
  } catch {
    // Saving has told why.
  }
}

/** Leaves a copy named "<file>.unreadable-<ms>"; throws when that fails, since the caller is about to overwrite. */
export function keepUnreadableCopy(path: string, isUsable: (stored: unknown) => boolean, backup?: string): void {
  try {
    const text = readTextFile(path);
    if (text === undefined || isUsable(safeJsonParse(text))) return;
  } catch {
    // A file that can't be read is copied as it is.
  }
  const copy = `${path}.unreadable-${Date.now()}`;
  copyFileSync(path, copy, constants.COPYFILE_EXCL);
  noteSetAsideFile({ path, copy, ...(backup && { backup }) });
}
