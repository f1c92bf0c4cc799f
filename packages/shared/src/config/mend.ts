import { existsSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import { tryReadJsonFileSync } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { findConfigBackup } from './backup.ts';
import { readConnections } from './llm/stored-connections.ts';
import { CONFIG_FILE } from './paths.ts';
import { isWholeConfig, isWorkspaceEntry, saveConfig, toConfig } from './storage.ts';

type Stored = Record<string, unknown>;
type Read = (entries: unknown[]) => object[];

/** What each entry is known by, and which are usable. */
const LISTS: Readonly<Record<string, { key: string; read: Read }>> = {
  workspaces: { key: 'id', read: (entries) => entries.filter(isWorkspaceEntry) },
  llmConnections: { key: 'slug', read: readConnections },
};

/** Fills in from the newest backup what is damaged in the file; all else stays. True when there was something. */
export function mendStoredConfig(): boolean {
  if (!existsSync(CONFIG_FILE)) return false;
  const found = tryReadJsonFileSync(CONFIG_FILE);
  if (isWholeConfig(found)) return false;
  const backup = findConfigBackup();
  const stored = isRecord(found) ? found : {};
  const mended: Stored = { workspaces: [], ...backup?.stored, ...stored };
  for (const name of Object.keys(LISTS)) {
    if (name in mended) mended[name] = mendList(name, stored[name], backup?.stored[name]);
  }
  saveConfig(toConfig(mended)!, backup?.path);
  return true;
}

/** The sound entries, then those of the backup, and last what is left of a damaged one that it doesn't have. */
function mendList(name: string, found: unknown, kept: unknown): object[] {
  const { key, read } = LISTS[name]!;
  const [own, old] = [found, kept].map((list): unknown[] => (Array.isArray(list) ? list : [])) as [
    unknown[],
    unknown[],
  ];
  const sound = own.filter((entry) => isDeepStrictEqual(read([entry]), [entry]));
  if (Array.isArray(found) && sound.length === own.length) return read(own);
  const entries = new Map<unknown, object>();
  for (const entry of read([...sound, ...old, ...own]) as Stored[]) {
    if (!entries.has(entry[key])) entries.set(entry[key], entry);
  }
  return [...entries.values()];
}
