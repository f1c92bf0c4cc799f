import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '../utils/is-record.ts';
import { findConfigBackup } from './backup.ts';
import { readConnections } from './llm/stored-connections.ts';
import type { StoredConfig, Workspace } from './types.ts';

type Stored = Record<string, unknown>;
type Read = (entries: unknown[]) => object[];

export function toConfig(stored: unknown): StoredConfig | null {
  if (!isRecord(stored) || !Array.isArray(stored.workspaces)) return null;
  // One entry that lost its path must not take the others with it.
  const workspaces = stored.workspaces.filter(isWorkspaceEntry);
  const active = workspaces.find((entry) => entry.id === stored.activeWorkspaceId) ?? workspaces[0];
  const config: StoredConfig = { ...stored, workspaces, activeWorkspaceId: active?.id ?? null };
  // A file without the key is from before there were connections, which the migrations need to see.
  if ('llmConnections' in stored) config.llmConnections = readConnections(stored.llmConnections);
  return config;
}

export function isWholeConfig(stored: unknown): boolean {
  if (!isRecord(stored) || !Array.isArray(stored.workspaces) || !stored.workspaces.every(isWorkspaceEntry))
    return false;
  const { llmConnections = [] } = stored;
  return isDeepStrictEqual(readConnections(llmConnections), llmConnections);
}

function isWorkspaceEntry(value: unknown): value is Workspace {
  return isRecord(value) && [value.id, value.rootPath].every((text) => typeof text === 'string' && text !== '');
}

/** What each entry is known by, and which are usable. */
const LISTS: Readonly<Record<string, { key: string; read: Read }>> = {
  workspaces: { key: 'id', read: (entries) => entries.filter(isWorkspaceEntry) },
  llmConnections: { key: 'slug', read: readConnections },
};

/** Fills in from the newest backup what is damaged; all else stays. Without a backup, only what is sound is left. */
export function mendConfig(found: unknown): unknown {
  const backup = isWholeConfig(found) ? undefined : findConfigBackup();
  if (!backup) return found;
  const stored = isRecord(found) ? found : {};
  const mended: Stored = { ...backup.stored, ...stored };
  for (const name of Object.keys(LISTS)) {
    if (name in mended) mended[name] = mendList(name, stored[name], backup.stored[name]);
  }
  return mended;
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
