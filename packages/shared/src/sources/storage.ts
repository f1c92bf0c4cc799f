import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { downloadIcon } from '../icons/download.ts';
import { findIconFile } from '../icons/files.ts';
import { needsIconDownload } from '../icons/values.ts';
import { debug } from '../utils/debug.ts';
import { readJsonFileSync } from '../utils/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { expandPath } from '../utils/paths.ts';
import { getWorkspaceSourcesPath } from '../workspaces/paths.ts';
import { extractWorkspaceSlugFromPath } from '../workspaces/slug.ts';
import { parseGuideMarkdown } from './guide.ts';
import type { FolderSourceConfig, LoadedSource, SourceGuide } from './types.ts';

export function getSourcePath(root: string, slug: string): string {
  return join(getWorkspaceSourcesPath(root), slug);
}

export function ensureSourcesDir(root: string): void {
  mkdirSync(getWorkspaceSourcesPath(root), { recursive: true });
}

/** The record as stored, not checked; null when it can't be read. */
export function loadSourceConfig(root: string, slug: string): FolderSourceConfig | null {
  const path = join(getSourcePath(root, slug), 'config.json');
  if (!isPathSegment(slug) || !existsSync(path)) return null;
  try {
    const config = readJsonFileSync(path);
    if (!isRecord(config)) return null;
    const { local } = config;
    const isLocal = isRecord(local) && typeof local.path === 'string';
    return (
      isLocal ? { ...config, local: { ...local, path: expandPath(local.path as string) } } : config
    ) as FolderSourceConfig;
  } catch (error) {
    debug('[loadSourceConfig] Failed to read source config:', slug, error);
    return null;
  }
}

export function loadSourceGuide(root: string, slug: string): SourceGuide | null {
  if (!isPathSegment(slug)) return null;
  try {
    return parseGuideMarkdown(readFileSync(join(getSourcePath(root, slug), 'guide.md'), 'utf8'));
  } catch {
    return null;
  }
}

export function loadSource(root: string, slug: string): LoadedSource | null {
  const config = loadSourceConfig(root, slug);
  if (!config) return null;
  const folderPath = getSourcePath(root, slug);
  const iconPath = findIconFile(folderPath);
  return {
    config,
    guide: loadSourceGuide(root, slug),
    folderPath,
    workspaceRootPath: root,
    workspaceId: extractWorkspaceSlugFromPath(root, root),
    ...(iconPath && { iconPath }),
  };
}

export function loadWorkspaceSources(root: string): LoadedSource[] {
  ensureSourcesDir(root);
  return readdirSync(getWorkspaceSourcesPath(root)).flatMap((slug) => loadSource(root, slug) ?? []);
}

export function sourceNeedsIconDownload(root: string, slug: string, config: Pick<FolderSourceConfig, 'icon'>): boolean {
  return needsIconDownload(config.icon, findIconFile(getSourcePath(root, slug)));
}

export async function downloadSourceIcon(root: string, slug: string, iconUrl: string): Promise<string | null> {
  return (await downloadIcon(getSourcePath(root, slug), iconUrl, 'Sources')) ?? null;
}

/** No source is built in. */
export function isBuiltinSource(_slug: string): boolean {
  return false;
}
