import { randomUUID } from 'node:crypto';
import { existsSync, realpathSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { isPathSegment } from '@velto/core/path-segment';
import { getCredentialManager } from '../credentials/manager.ts';
import { forgetSoundBelow } from '../utils/disk/last-sound.ts';
import { forgetWorkspaceFolder, noteWorkspaceFolder } from '../utils/disk/workspace-presence.ts';
import { expandPath, normalizePathForComparison } from '../utils/paths.ts';
import { isValidWorkspace, loadWorkspaceConfig } from '../workspaces/config.ts';
import { createWorkspaceAtPath, discoverWorkspacesInDefaultLocation } from '../workspaces/create.ts';
import { noteEarlierPlaces } from '../workspaces/inside.ts';
import { findWorkspaceIcon } from '../workspaces/overview.ts';
import { listRecords } from '../workspaces/records.ts';
import { extractWorkspaceSlugFromPath } from '../workspaces/slug.ts';
import { findMoved, isFolderOf, noteFolder } from './moved-workspaces.ts';
import { getWorkspaceDataPath } from './paths.ts';
import { deleteRemoteToken, withRemoteToken } from './secrets/tokens.ts';
import { loadStoredConfig, openWorkspaceEntry, readStoredConfig, saveConfig, updateStoredConfig } from './storage.ts';
import type { RemoteServerConfig, StoredConfig, Workspace } from './types.ts';

interface NewWorkspace {
  name: string;
  rootPath: string;
  remoteServer?: RemoteServerConfig;
}

export function getWorkspaces(): Workspace[] {
  const workspaces = loadStoredConfig()?.workspaces ?? [];
  return workspaces.map((entry) => ({ ...describe(entry), ...(isCopy(entry, workspaces) && { isCopy: true }) }));
}

/** The id counts before the name. */
export function getWorkspaceByNameOrId(nameOrId: string): Workspace | null {
  const byId = readStoredConfig()?.workspaces.find((entry) => entry.id === nameOrId);
  if (byId) return describe(openWorkspaceEntry(byId));
  return getWorkspaces().find((workspace) => workspace.name === nameOrId) ?? null;
}

export function getActiveWorkspace(): Workspace | null {
  const config = readStoredConfig();
  const active = config?.workspaces.find((entry) => entry.id === config.activeWorkspaceId);
  return active ? describe(openWorkspaceEntry(active)) : null;
}

export function setActiveWorkspace(workspaceId: string): void {
  updateStoredConfig((config) => (config.activeWorkspaceId = workspaceId));
}

/** The listed workspace whose folder the user has moved here. Opened here, it goes on with all that hangs on it. */
export function findMovedWorkspace(rootPath: string): Workspace | undefined {
  const workspaces = loadStoredConfig()?.workspaces ?? [];
  return findListed(workspaces, rootPath) ? undefined : findMoved(workspaces, resolve(expandPath(rootPath)));
}

/** The user has opened it before, here or at an earlier place. */
export const isKnownFolder = (rootPath: string): boolean =>
  (readStoredConfig()?.workspaces ?? []).some((entry) => isFolderOf(entry, resolve(expandPath(rootPath))));

const findListed = (workspaces: readonly Workspace[], rootPath: string) =>
  workspaces.find((entry) => identifyFolder(entry.rootPath) === identifyFolder(rootPath));

/** Adds the workspace, or renames the entry that already has this folder, here or where it was moved from. */
export function addWorkspace({ name, rootPath, remoteServer }: NewWorkspace): Workspace {
  const config = loadStoredConfig();
  if (!config) throw new Error('No config found');
  const place = resolve(expandPath(rootPath));
  const listed = findListed(config.workspaces, rootPath);
  const moved = listed || remoteServer ? undefined : findMoved(config.workspaces, place);
  const known = listed ?? (moved && movedTo(place, moved));
  const given = { name, slug: extractWorkspaceSlugFromPath(rootPath, ''), ...(remoteServer && { remoteServer }) };
  const entry = known ? { ...known, ...given } : newEntry({ ...given, rootPath: place }, config.workspaces);
  // A listed one may have been deleted, and is made or cloned anew; the place of a drive that is away stays free.
  const hasPlace = !known || existsSync(dirname(entry.rootPath));
  if (hasPlace && !isValidWorkspace(entry.rootPath)) {
    forgetWorkspaceFolder(entry.rootPath);
    // Whoever opens a folder that stands there means its files. Chats would otherwise not see the repository.
    const isOpened = !known && !remoteServer && existsSync(entry.rootPath);
    createWorkspaceAtPath(entry.rootPath, name, isOpened ? { workingDirectory: entry.rootPath } : undefined);
  }
  entry.folder ??= noteFolder(entry.rootPath);
  if (isValidWorkspace(entry.rootPath)) noteWorkspaceFolder(entry.rootPath);
  if (known) {
    config.workspaces[config.workspaces.indexOf(moved ?? known)] = entry;
    // Somebody has worked since in the clone that has the old place, and goes on there.
    if (moved && listRecords(moved.rootPath, 'session').length > 0) {
      const { name: ofBoth, slug, rootPath: left } = moved;
      config.workspaces.push(newEntry({ name: ofBoth, slug, rootPath: left }, config.workspaces));
    }
  } else {
    config.workspaces.push(entry);
    if (config.workspaces.length === 1) config.activeWorkspaceId = entry.id;
  }
  saveConfig(config);
  return withRemoteToken(entry);
}

function newEntry(given: Pick<Workspace, 'name' | 'slug' | 'rootPath'>, others: Workspace[]): Workspace {
  return withSecretsName({ id: generateWorkspaceId(), ...given, createdAt: Date.now() }, others);
}

/** Takes the workspace off the list, with its secrets and the application's data about it. Its folder stays. */
export async function removeWorkspace(workspaceId: string): Promise<boolean> {
  const config = loadStoredConfig();
  const removed = config?.workspaces.find((entry) => entry.id === workspaceId);
  if (!config || !removed) return false;
  config.workspaces = config.workspaces.filter((entry) => entry !== removed);
  if (config.activeWorkspaceId === workspaceId) config.activeWorkspaceId = config.workspaces[0]?.id ?? null;
  saveConfig(config);
  for (const name of [removed.id, nameOfSecrets(removed)]) {
    await getCredentialManager().deleteWorkspaceCredentials(name);
  }
  await deleteWorkspaceData(workspaceId);
  forgetSoundBelow(removed.rootPath);
  return true;
}

/** Makes the workspace active together with its latest session, which is made when there is none. */
export async function switchWorkspaceAtomic(workspaceId: string) {
  const found = loadStoredConfig()?.workspaces.find((entry) => entry.id === workspaceId);
  if (!found) return null;
  const { getOrCreateLatestSession } = await import('../sessions/storage.ts');
  const session = await getOrCreateLatestSession(found.rootPath);
  // Read again: other settings may have been saved while the session was looked up.
  const config = loadStoredConfig();
  const workspace = config?.workspaces.find((entry) => entry.id === workspaceId);
  if (!config || !workspace) return null;
  workspace.lastAccessedAt = Date.now();
  config.activeWorkspaceId = workspaceId;
  saveConfig(config);
  return { workspace: withRemoteToken(workspace), session };
}

/** Adopts the workspace folders of the default location that the list lacks. */
export function syncWorkspaces(): void {
  const config = loadStoredConfig();
  if (!config) return;
  const listed = new Set(config.workspaces.map((entry) => identifyFolder(entry.rootPath)));
  const adopted = discoverWorkspacesInDefaultLocation()
    .filter((rootPath) => !listed.has(identifyFolder(rootPath)))
    .map((rootPath) => adopt(rootPath, config))
    .filter(Boolean);
  if (adopted.length === 0) return;
  config.activeWorkspaceId ??= config.workspaces[0]?.id ?? null;
  saveConfig(config);
}

export function updateWorkspaceRemoteServer(workspaceId: string, remoteServer?: RemoteServerConfig | null): void {
  updateStoredConfig((config) => {
    const entry = config.workspaces.find((candidate) => candidate.id === workspaceId);
    if (!entry) return;
    const { url, browsing } = entry.remoteServer ?? {};
    if (remoteServer)
      entry.remoteServer = { ...(url === remoteServer.url && browsing && { browsing }), ...remoteServer };
    else delete entry.remoteServer;
  });
  if (!remoteServer?.token) deleteRemoteToken(workspaceId);
}

/** The hosts of the own network that the server may open from here; undefined when it may not browse at all. */
export const getServerBrowsing = (url: string): string[] | undefined =>
  readStoredConfig()?.workspaces.find(({ remoteServer }) => remoteServer?.url === url && remoteServer.browsing)
    ?.remoteServer?.browsing;

export function allowServerBrowsing(url: string, host?: string): void {
  const hosts = [...new Set([...(getServerBrowsing(url) ?? []), ...(host === undefined ? [] : [host])])];
  updateStoredConfig((config) => {
    for (const { remoteServer } of config.workspaces) if (remoteServer?.url === url) remoteServer.browsing = hosts;
  });
}

export function generateWorkspaceId(): string {
  return `ws_${randomUUID().replaceAll('-', '').slice(0, 12)}`;
}

/** Its sources' secrets stay under the name that its folder had. */
function movedTo(rootPath: string, entry: Workspace): Workspace {
  const earlierPaths = [entry.rootPath, ...(entry.earlierPaths ?? [])].filter((path) => path !== rootPath);
  noteEarlierPlaces(rootPath, earlierPaths);
  return { ...entry, rootPath, earlierPaths, folder: noteFolder(rootPath), secretsName: nameOfSecrets(entry) };
}

/**
 * What the list has to know of its folders when these can't tell: lists of earlier versions lack it. A folder that is
 * away is noted once it is back.
 */
export function noteFolders(): void {
  const listed = readStoredConfig()?.workspaces.filter(({ remoteServer }) => !remoteServer) ?? [];
  const notes = new Map(
    listed.map(({ id, rootPath: stored, folder, name }) => {
      const rootPath = expandPath(stored);
      const found = { folder: folder ?? noteFolder(rootPath), name: loadWorkspaceConfig(rootPath)?.name ?? name };
      return [id, found.folder === folder && found.name === name ? undefined : found];
    }),
  );
  if (![...notes.values()].some(Boolean)) return;
  updateStoredConfig(({ workspaces }) => {
    for (const entry of workspaces) Object.assign(entry, notes.get(entry.id));
  });
}

/** Its folder tells the name too, but not on a branch that lacks the workspace's settings. */
export function noteName(workspaceId: string, name: string): void {
  updateStoredConfig(({ workspaces }) => {
    for (const entry of workspaces) if (entry.id === workspaceId) entry.name = name;
  });
}

/** The same text for every way to write a folder's path, links included. */
function identifyFolder(path: string): string {
  const expanded = expandPath(path);
  try {
    return normalizePathForComparison(realpathSync.native(expanded));
  } catch {
    return normalizePathForComparison(expanded);
  }
}

/** The entry as readers see it: what the folder itself says goes before what was stored when it was added. */
function describe(entry: Workspace): Workspace {
  const { id, rootPath, iconUrl } = entry;
  const named = isValidWorkspace(rootPath) ? loadWorkspaceConfig(rootPath)?.name : entry.name;
  const name = named || extractWorkspaceSlugFromPath(rootPath, 'Untitled');
  const slug = extractWorkspaceSlugFromPath(rootPath, id);
  const localIcon = /^https?:\/\//.test(iconUrl ?? '') ? undefined : findLocalIconUrl(rootPath);
  return { ...withRemoteToken(entry), name, slug, ...(localIcon && { iconUrl: localIcon }) };
}

/** The time makes windows load a changed icon again. */
function findLocalIconUrl(rootPath: string): string | undefined {
  const path = findWorkspaceIcon(rootPath);
  if (!path) return undefined;
  const url = pathToFileURL(path).href;
  const modified = statSync(path, { throwIfNoEntry: false })?.mtimeMs;
  return modified === undefined ? url : `${url}?t=${modified}`;
}

function adopt(rootPath: string, config: StoredConfig): Workspace | undefined {
  const folder = loadWorkspaceConfig(rootPath);
  if (!folder) return undefined;
  const slug = extractWorkspaceSlugFromPath(rootPath, '');
  // Anything may stand in a folder that came from elsewhere, and ids become names of folders that are deleted.
  const isName = typeof folder.id === 'string' && /^[\w-]+$/.test(folder.id);
  const usable = isName && !config.workspaces.some((entry) => entry.id === folder.id);
  const entry = withSecretsName(
    {
      id: usable ? folder.id : generateWorkspaceId(),
      name: folder.name || slug,
      slug,
      rootPath,
      createdAt: folder.createdAt || Date.now(),
    },
    config.workspaces,
  );
  config.workspaces.push(entry);
  return entry;
}

const nameOfSecrets = ({ secretsName, rootPath, id }: Workspace) =>
  secretsName ?? extractWorkspaceSlugFromPath(rootPath, id);

/** Folders of one name in two places are two workspaces, with accounts of their own. */
function withSecretsName(entry: Workspace, others: Workspace[]): Workspace {
  const isTaken = others.some((other) => nameOfSecrets(other) === nameOfSecrets(entry));
  return isTaken ? { ...entry, secretsName: `${nameOfSecrets(entry)}-${entry.id}` } : entry;
}

/** Under which name the secrets of a workspace's sources are kept. */
export function getSecretsName(rootPath: string): string {
  const named = loadStoredConfig()?.workspaces.filter(({ secretsName }) => secretsName) ?? [];
  const entry = named.find((workspace) => identifyFolder(workspace.rootPath) === identifyFolder(rootPath));
  return entry?.secretsName ?? extractWorkspaceSlugFromPath(rootPath, rootPath);
}

/** Of folders with the same id in their settings, the one that was listed first is the original. */
const isCopy = ({ id, folder }: Workspace, workspaces: readonly Workspace[]): boolean =>
  folder !== undefined && workspaces.find((other) => other.folder?.id === folder.id)?.id !== id;

export function isCopyOfListed(rootPath: string): boolean {
  const workspaces = loadStoredConfig()?.workspaces ?? [];
  const entry = findListed(workspaces, rootPath);
  return entry !== undefined && isCopy(entry, workspaces);
}

/** Old lists may hold workspaces that share one name for their secrets. Each goes on with a copy of its own. */
export async function separateSecrets(): Promise<void> {
  const credentials = getCredentialManager();
  const seen: Workspace[] = [];
  for (const shared of readStoredConfig()?.workspaces ?? []) {
    const own = withSecretsName(shared, seen);
    seen.push(own);
    if (own === shared) continue;
    for (const id of await credentials.list({ workspaceId: nameOfSecrets(shared) })) {
      const secret = await credentials.get(id);
      if (secret) await credentials.set({ ...id, workspaceId: own.secretsName }, secret);
    }
    updateStoredConfig(({ workspaces }) => {
      const entry = workspaces.find(({ id }) => id === own.id);
      if (entry) entry.secretsName = own.secretsName;
    });
  }
}

async function deleteWorkspaceData(workspaceId: string): Promise<void> {
  const path = getWorkspaceDataPath(workspaceId);
  // With the default folders, a workspace whose folder is named like the id lies at this very path.
  if (!isPathSegment(workspaceId) || isValidWorkspace(path)) return;
  try {
    // Second names of thousands of chats may lie there.
    await rm(path, { recursive: true, force: true });
  } catch (error) {
    console.error(`[storage] Failed to delete workspace data directory: ${path}`, error);
  }
}
