import { statSync, type Dirent, type Stats } from 'node:fs';
import { join, sep } from 'node:path';
import { attempt } from '@velto/core/attempt';
import type { PackedFiles } from '@velto/shared/protocol/packed-files';
import type { SessionFile } from '@velto/shared/protocol/sessions';
import { isLockFile } from '@velto/shared/sessions/writing/session-writer';
import { readEntries, walkEntries } from '@velto/shared/utils/disk/entries';
import { TEMPORARY_FILE_PATTERN } from '@velto/shared/utils/disk/files';
import { createPauses } from '@velto/shared/utils/pauses';

/** The memory of an agent of another provider; who tidies it away makes the agent forget. */
const CONVERSATION = /^[\dTZ-]+_[\da-f-]{36}\.jsonl$/;

export const ATTACHMENTS = 'attachments';

const isShown = ({ name }: Dirent): boolean =>
  name !== 'session.jsonl' && !name.startsWith('.') && !CONVERSATION.test(name);

/** The text that models read of an attachment lies beside it and bears its name. */
function withoutTexts(entries: Dirent[]): Dirent[] {
  const names = new Set(entries.map(({ name }) => name));
  return entries.filter(({ name }) => !name.endsWith('.md') || !names.has(name.slice(0, -3)));
}

/** The engine's own records, two for every chat, would crowd out what the user looks for. */
const isOwnRecords = (name: string): boolean => name === 'meta';

/** Nothing for what an agent removed since it was listed, and for links that lead nowhere. */
function statOf(path: string): Stats | undefined {
  return attempt(() => statSync(path));
}

const byName = (a: SessionFile, b: SessionFile) => a.name.localeCompare(b.name);

/** The files of a session as its file browser shows them: folders first, empty and hidden ones left out. */
export async function scanSessionDirectory(folder: string): Promise<SessionFile[]> {
  const files = await scanFolder(folder, createPauses());
  return files.filter(({ name, type }) => type === 'file' || !isOwnRecords(name));
}

async function scanFolder(folder: string, pause: ReturnType<typeof createPauses>): Promise<SessionFile[]> {
  const folders: SessionFile[] = [];
  const files: SessionFile[] = [];
  for (const entry of readEntries(folder).filter(isShown)) {
    const { name } = entry;
    const path = join(folder, name);
    await pause();
    if (entry.isDirectory()) {
      const children = await scanFolder(path, pause).catch(() => []);
      if (children.length) folders.push({ name, path, type: 'directory', children });
    } else {
      const size = statOf(path)?.size;
      if (size !== undefined) files.push({ name, path, type: 'file', size });
    }
  }
  return [...folders.toSorted(byName), ...files.toSorted(byName)];
}

/** Whether anything lies in a session's folder that the engine didn't put there, hidden files included. */
export async function holdsOthersFiles(folder: string): Promise<boolean> {
  // A chat that was just made may still be on its way to the disk.
  const own = new Set(['session.jsonl', 'session.jsonl.tmp', '.gitignore'].map((name) => join(folder, name)));
  for await (const entry of walkEntries(folder)) {
    const { name, parentPath } = entry;
    const isOwn =
      own.has(join(parentPath, name)) ||
      isLockFile(name) ||
      parentPath === join(folder, 'meta') ||
      CONVERSATION.test(name) ||
      TEMPORARY_FILE_PATTERN.test(name);
    if (!entry.isDirectory() && !isOwn) return true;
  }
  return false;
}

export interface FilesFolder {
  folder: string;
  sessionId: string;
  sessionTitle?: string;
  /** Of all that lies in it. Else it is the first folder on the way down. */
  category?: string;
}

/** The same files for the workspace's list, folder by folder. */
export async function listWorkspaceFiles(
  within: readonly FilesFolder[],
  onUnreadable: (sessionId: string, error: unknown) => void,
): Promise<PackedFiles[]> {
  const found: PackedFiles[] = [];
  // The list grows while it is walked.
  const folders = [...within];
  const pause = createPauses();
  const entriesOf = ({ folder, sessionId, category }: FilesFolder): Dirent[] => {
    try {
      const entries = readEntries(folder).filter(isShown);
      return category === ATTACHMENTS ? withoutTexts(entries) : entries;
    } catch (error) {
      onUnreadable(sessionId, error);
      return [];
    }
  };
  for (const place of folders) {
    const { folder, sessionId, sessionTitle, category = 'other' } = place;
    const origin = category === ATTACHMENTS ? 'upload' : 'generated';
    const prefix = folder + sep;
    const files: PackedFiles['files'] = [];
    await pause();
    for (const entry of entriesOf(place)) {
      const { name } = entry;
      const path = prefix + name;
      if (entry.isDirectory()) {
        if (place.category || !isOwnRecords(name))
          folders.push({ ...place, folder: path, category: place.category ?? name });
        continue;
      }
      const stats = name.endsWith('_thumb.png') ? undefined : statOf(path);
      if (stats?.isFile()) files.push([name, stats.size, stats.mtimeMs]);
      await pause();
    }
    if (files.length > 0) found.push({ prefix, sessionId, sessionTitle, origin, category, files });
  }
  return found;
}
