import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { debug } from '../utils/debug.ts';
import { readJsonFileSync } from '../utils/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { expandPath } from '../utils/paths.ts';
import { getWorkspaceSourcesPath } from '../workspaces/paths.ts';

export function getSourcePath(root: string, slug: string): string {
  return join(getWorkspaceSourcesPath(root), slug);
}

/** The record as stored, not checked; null when it can't be read. */
export function loadSourceConfig(root: string, slug: string): Record<string, unknown> | null {
  const path = join(getSourcePath(root, slug), 'config.json');
  if (!existsSync(path)) return null;
  try {
    const config = readJsonFileSync(path);
    if (!isRecord(config)) return null;
    const { local } = config;
    if (!isRecord(local) || typeof local.path !== 'string') return config;
    return { ...config, local: { ...local, path: expandPath(local.path) } };
  } catch (error) {
    debug('[loadSourceConfig] Failed to read source config:', slug, error);
    return null;
  }
}

/** No source is built in. */
export function isBuiltinSource(_slug: string): boolean {
  return false;
}
