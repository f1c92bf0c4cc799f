import { existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { saveTextFile } from '../utils/disk/file-queue.ts';
import { readJsonFileSync } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { extractWorkspaceSlugFromPath } from './slug.ts';

const manifestPath = (rootPath: string) => join(rootPath, '.claude-plugin', 'plugin.json');

/** Agents know the workspace by the manifest's name, so a manifest is never rewritten, not even after a rename. */
export function ensurePluginManifest(rootPath: string, workspaceName?: string): void {
  const path = manifestPath(rootPath);
  if (existsSync(path)) return;
  const source = workspaceName || extractWorkspaceSlugFromPath(rootPath, 'workspace');
  const name = `velto-workspace-${source.toLowerCase().replace(/[^a-z0-9]+/g, '-')}`;
  mkdirSync(dirname(path), { recursive: true });
  saveTextFile(path, JSON.stringify({ name, version: '1.0.0' }, null, 2));
}

export function readPluginName(rootPath: string): string | null {
  try {
    const manifest = readJsonFileSync(manifestPath(rootPath));
    return isRecord(manifest) && typeof manifest.name === 'string' && manifest.name ? manifest.name : null;
  } catch {
    return null;
  }
}

/** The name under which agents know the workspace: that of its manifest, else of its folder. */
export function extractWorkspaceSlug(rootPath: string, fallbackId: string): string {
  return readPluginName(rootPath) ?? extractWorkspaceSlugFromPath(rootPath, fallbackId);
}
