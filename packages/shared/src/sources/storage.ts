import { join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { FolderSourceConfigSchema } from '../config/schemas/source.ts';
import { getSecretsName, isCopyOfListed } from '../config/workspaces.ts';
import { getCredentialManager } from '../credentials/manager.ts';
import { SOURCE_CREDENTIAL_TYPES, type SourceCredentialType } from '../credentials/types.ts';
import { downloadIcon } from '../icons/download.ts';
import { findIconFile } from '../icons/files.ts';
import { needsIconDownload } from '../icons/values.ts';
import { type EngineText, tell } from '../i18n/say.ts';
import { debug } from '../utils/debug.ts';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { unasked } from '../utils/disk/awaited-writes.ts';
import { saveTextFile } from '../utils/disk/file-queue.ts';
import { readJsonFileSync, readTextFile } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { readName } from '../utils/read-name.ts';
import { openPath, storePath } from '../workspaces/inside.ts';
import { getWorkspaceSourcesPath } from '../workspaces/paths.ts';
import { isRecordOurs, listRecords, removeRecord } from '../workspaces/records.ts';
import { isWorkspaceAway } from '../utils/disk/workspace-presence.ts';
import { plainClientSecret, storeClientSecret, withoutClientSecret } from './credentials/client-secret.ts';
import { credentialIdOf } from './credentials/slots.ts';
import { parseGuideMarkdown } from './guide.ts';
import type { FolderSourceConfig, LoadedSource, SourceGuide } from './types.ts';

export { isBuiltinSource } from './built-in.ts';
export { isSourceUsable } from './types.ts';

export function getSourcePath(root: string, slug: string): string {
  return join(getWorkspaceSourcesPath(root), slug);
}

export function ensureSourcesDir(root: string): void {
  makeFolder(getWorkspaceSourcesPath(root));
}

const isPlain = (value: unknown) => ['string', 'number', 'boolean'].includes(typeof value);
const textsIn = (values: unknown) =>
  isRecord(values)
    ? Object.fromEntries(
        Object.entries(values).flatMap(([name, value]) => (isPlain(value) ? [[name, `${value}`]] : [])),
      )
    : {};

/** A shell's rules would take the backslashes out of Windows paths. */
const wordsOf = (line: string) =>
  (line.match(/(?:"[^"]*"|'[^']*'|[^\s"'])+/g) ?? []).map((word) => word.replaceAll(/["']/g, ''));

/** People and agents write `"PORT": 3000`, or all arguments in one text. Whoever reads them relies on texts. */
function readAccess(block: Record<string, unknown>): void {
  for (const name of ['env', 'headers', 'defaultHeaders']) if (name in block) block[name] = textsIn(block[name]);
  for (const name of ['url', 'baseUrl', 'command']) if (typeof block[name] !== 'string') delete block[name];
  const { args } = block;
  if (typeof args === 'string') block.args = wordsOf(args);
  else if (args !== undefined) block.args = Array.isArray(args) ? args.filter(isPlain).map(String) : [];
}

/** The record as stored, not checked; null when it can't be read. */
export function loadSourceConfig(root: string, slug: string): FolderSourceConfig | null {
  if (!isRecordOurs(root, 'source', slug)) return null;
  try {
    const config = readJsonFileSync(join(getSourcePath(root, slug), 'config.json'));
    if (!isRecord(config)) return null;
    // The folder is the source's identity: a copied one must not write to its original or use its secrets.
    config.slug = slug;
    config.name = readName(config.name, slug);
    if ('tagline' in config) config.tagline = readName(config.tagline, '');
    // Agents write the file, and a window that can't draw a made-up status or date shows no source at all.
    for (const name of ['provider', 'icon', 'connectionStatus', 'connectionError', 'said', 'lastTestedAt'] as const)
      if (!FolderSourceConfigSchema.shape[name].safeParse(config[name]).success) delete config[name];
    for (const block of [config.mcp, config.api]) if (isRecord(block)) readAccess(block);
    const { local } = config;
    const isLocal = isRecord(local) && typeof local.path === 'string';
    return (
      isLocal ? { ...config, local: { ...local, path: openPath(root, local.path as string) } } : config
    ) as FolderSourceConfig;
  } catch (error) {
    debug('[loadSourceConfig] Failed to read source config:', slug, error);
    return null;
  }
}

export function loadSourceGuide(root: string, slug: string): SourceGuide | null {
  if (!isPathSegment(slug)) return null;
  try {
    const text = readTextFile(join(getSourcePath(root, slug), 'guide.md'));
    return text === undefined ? null : parseGuideMarkdown(text);
  } catch {
    return null;
  }
}

/** The file is written as it was found, also when it is faulty otherwise. */
function moveClientSecret(root: string, config: FolderSourceConfig): void {
  try {
    storeClientSecret({ config, workspaceId: getSecretsName(root) });
    const text = JSON.stringify(withoutClientSecret(config), null, 2);
    unasked(() => writeSourceFile(root, config.slug, 'config.json', text));
  } catch (error) {
    debug('[loadSource] Failed to take the client secret out of the file:', config.slug, error);
  }
}

/** The files of a copied workspace tell of the sign-ins that its original has. */
function withOwnSignIn(root: string, config: FolderSourceConfig, workspaceId: string): FolderSourceConfig {
  const { isAuthenticated, slug, mcp, api } = config;
  const signsIn = (mcp?.authType ?? api?.authType ?? 'none') !== 'none' && !mcp?.headers;
  if (!isAuthenticated || !signsIn) return config;
  const hasSecret = (type: SourceCredentialType) =>
    getCredentialManager().getSync({ type, workspaceId, sourceId: slug }) !== null;
  return SOURCE_CREDENTIAL_TYPES.some(hasSecret) || !isCopyOfListed(root) ? config : { ...config, ...needsSignIn() };
}

/** What this gives goes to windows, so it never holds a client secret. */
export function loadSource(root: string, slug: string): LoadedSource | null {
  const config = loadSourceConfig(root, slug);
  if (!config) return null;
  if (plainClientSecret(config)) moveClientSecret(root, config);
  const folderPath = getSourcePath(root, slug);
  const iconPath = findIconFile(folderPath);
  const workspaceId = getSecretsName(root);
  return {
    config: withOwnSignIn(root, withoutClientSecret(config), workspaceId),
    guide: loadSourceGuide(root, slug),
    folderPath,
    workspaceRootPath: root,
    workspaceId,
    ...(iconPath && { iconPath }),
  };
}

export function loadWorkspaceSources(root: string): LoadedSource[] {
  if (isWorkspaceAway(root)) return [];
  ensureSourcesDir(root);
  return listRecords(root, 'source').flatMap((slug) => loadSource(root, slug) ?? []);
}

export function sourceNeedsIconDownload(root: string, slug: string, config: Pick<FolderSourceConfig, 'icon'>): boolean {
  return needsIconDownload(config.icon, findIconFile(getSourcePath(root, slug)));
}

export async function downloadSourceIcon(root: string, slug: string, iconUrl: string): Promise<string | null> {
  return (await downloadIcon(getSourcePath(root, slug), iconUrl, 'Sources')) ?? null;
}

export const loadAllSources = loadWorkspaceSources;

/** In the order given; missing ones are left out. */
export function getSourcesBySlugs(root: string, slugs: readonly string[]): LoadedSource[] {
  return slugs.flatMap((slug) => loadSource(root, slug) ?? []);
}

export function loadSourceOrThrow(root: string, slug: string): LoadedSource {
  const source = loadSource(root, slug);
  if (!source) throw new Error(`Source not found: ${slug}`);
  return source;
}

/** Writes the record itself rather than what the check made of it, which would lack unknown keys. */
export function saveSourceConfig(root: string, config: FolderSourceConfig): void {
  const { error } = FolderSourceConfigSchema.safeParse(config);
  if (error) {
    const issues = error.issues.map(({ path, message }) => `${path.join('.') || 'root'}: ${message}`);
    throw new Error(`Invalid source config: ${issues.join(', ')}`);
  }
  // The file still holds a secret that could not be moved before; it must not be lost by being written over.
  for (const holder of [loadSourceConfig(root, config.slug), config]) {
    if (holder) storeClientSecret({ config: holder, workspaceId: getSecretsName(root) });
  }
  const stored = { ...withoutClientSecret(config), updatedAt: Date.now() };
  if (config.type === 'local' && config.local) {
    stored.local = { ...config.local, path: storePath(root, config.local.path) };
  }
  writeSourceFile(root, config.slug, 'config.json', JSON.stringify(stored, null, 2));
  if (config.type === 'api' && config.api?.authType === 'none') dropCredential(root, config);
}

export function saveSourceGuide(root: string, slug: string, guide: SourceGuide): void {
  writeSourceFile(root, slug, 'guide.md', guide.raw);
}

function writeSourceFile(root: string, slug: string, name: string, text: string): void {
  if (!isPathSegment(slug)) throw new Error(`Invalid source slug: ${slug}`);
  const folder = getSourcePath(root, slug);
  makeFolder(folder);
  saveTextFile(join(folder, name), text);
}

function dropCredential(root: string, config: FolderSourceConfig): void {
  try {
    getCredentialManager().deleteSync(credentialIdOf({ config, workspaceId: getSecretsName(root) }));
  } catch (error) {
    debug('[saveSourceConfig] Failed to remove the credential of a public source:', config.slug, error);
  }
}

const AUTH_FIELDS = ['isAuthenticated', 'connectionStatus', 'connectionError'] as const;
type SourceAuthMark = Pick<FolderSourceConfig, (typeof AUTH_FIELDS)[number] | 'said'>;

export const SIGNED_IN: SourceAuthMark = {
  isAuthenticated: true,
  connectionStatus: 'connected',
  connectionError: undefined,
  said: undefined,
};

export function needsSignIn(reason?: string | EngineText): SourceAuthMark {
  const { connectionError, said } = tell({ connectionError: reason });
  return { isAuthenticated: false, connectionStatus: 'needs_auth', connectionError, said };
}

/** False when the source can't be read. Writes only a change, since every save makes idle sessions reload. */
export function markSource(root: string, slug: string, mark: SourceAuthMark): boolean {
  const config = loadSourceConfig(root, slug);
  if (!config) return false;
  const isChange = AUTH_FIELDS.some((field) => field in mark && config[field] !== mark[field]);
  if (isChange) saveSourceConfig(root, { ...config, ...mark });
  return true;
}

/** A failure passes, such as an outage during a test, and nothing else would unmark it. */
export function markSourceWorking(root: string, slug: string): void {
  if (loadSourceConfig(root, slug)?.connectionStatus !== 'failed') return;
  markSource(root, slug, { connectionStatus: 'connected', connectionError: undefined, said: undefined });
}

export const markSourceAuthenticated = (root: string, slug: string): boolean => markSource(root, slug, SIGNED_IN);
export const markSourceNeedsAuth = (root: string, slug: string): boolean => markSource(root, slug, needsSignIn());

export function setSourceCostPerCall(root: string, slug: string, cost: number | null): void {
  const costPerCallUsd = typeof cost === 'number' && Number.isFinite(cost) && cost > 0 ? cost : undefined;
  saveSourceConfig(root, { ...loadSourceOrThrow(root, slug).config, costPerCallUsd });
}

/** The slug stays: sessions, rules and secrets know the source by it. */
export function renameSource(root: string, slug: string, name: string): void {
  saveSourceConfig(root, { ...loadSourceOrThrow(root, slug).config, name: name.trim() });
}

/** The secrets go too, or a new source of the same slug would start with them. */
export function deleteSource(root: string, slug: string): void {
  if (!isPathSegment(slug)) throw new Error(`Invalid source slug: ${slug}`);
  // First, so that a source that stays is still signed in.
  removeRecord(root, 'source', slug);
  for (const type of SOURCE_CREDENTIAL_TYPES) {
    getCredentialManager().deleteSync({ type, workspaceId: getSecretsName(root), sourceId: slug });
  }
}
