import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { debug } from '../utils/debug.ts';
import { readJsonFileSync } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { readName } from '../utils/read-name.ts';
import { notePassedOverFile } from '../utils/disk/passed-over-files.ts';
import { placeOf, type WorkspaceFile } from '../workspaces/places.ts';
import { readToChange, saveSettings, withOthers } from '../workspaces/settings-file.ts';

export interface FolderFile {
  root: string;
  name: WorkspaceFile;
  /** The reading operation, for the log. */
  reader: string;
}

const isList = (stored: unknown): stored is unknown[] => Array.isArray(stored);
const isSound = (stored: unknown) => isList(stored) && stored.every(isRecord);

/** A missing file or one that can't be used reads as an empty list. */
export function readList<T>({ root, reader, name }: FolderFile): T[] {
  const path = placeOf(root, name);
  if (!existsSync(path)) return [];
  try {
    const list = withOthers(root, name, readJsonFileSync(path));
    if (!isList(list)) throw new Error('It holds no list');
    const folders = list.filter(isRecord).filter(({ id }) => typeof id === 'string');
    if (folders.length < list.length) notePassedOverFile(path);
    // People and agents edit the file, and a name that is none would take the list down that the folder stands in.
    return folders.map((folder) => ({ ...folder, name: readName(folder.name, '') })) as T[];
  } catch (error) {
    debug(`[${reader}] Failed to read ${name}:`, error);
    notePassedOverFile(path);
    return [];
  }
}

/** Throws for a file that exists but holds no list: the change would replace whatever it holds. */
export function readListForChange<T>({ root, name }: FolderFile): T[] {
  return (readToChange(root, name, isList) ?? []).filter(isRecord) as T[];
}

export const writeList = ({ root, name }: FolderFile, list: readonly unknown[]): void =>
  saveSettings(root, name, JSON.stringify(list, null, 2), isSound);

export function createRecord(prefix: string, input: { name: string; color?: string | null }) {
  const now = Date.now();
  return {
    id: `${prefix}_${randomUUID().slice(0, 8)}`,
    name: input.name.trim() || 'Folder',
    ...(input.color != null && { color: input.color }),
    createdAt: now,
    updatedAt: now,
  };
}

/** Replaces the record in its place and returns the new one. */
export function updateRecord<T extends { id: string }>(
  file: FolderFile,
  id: string,
  kind: string,
  change: (record: T) => T,
): T {
  const list = readListForChange<T>(file);
  const index = list.findIndex((record) => record.id === id);
  if (index < 0) throw new Error(`${kind} not found: ${id}`);
  const updated = change(list[index]!);
  writeList(file, list.with(index, updated));
  return updated;
}

export function deleteRecord(file: FolderFile, id: string): void {
  const list = readListForChange<{ id: string }>(file);
  const kept = list.filter((record) => record.id !== id);
  if (kept.length < list.length) writeList(file, kept);
}
