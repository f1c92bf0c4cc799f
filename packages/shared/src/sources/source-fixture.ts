/*
 * Gives tests a workspace on disk and sources that were really saved and loaded.
 */
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { getCredentialManager } from '../credentials/manager.ts';
import { loadSourceOrThrow, saveSourceConfig } from './storage.ts';
import type { FolderSourceConfig, LoadedSource } from './types.ts';

/** The root of an empty workspace, with an empty credential store. */
export function freshWorkspace(): string {
  const root = join(freshConfigFolder(), 'workspaces', 'work');
  // Otherwise credentials cached by an earlier test could still be found.
  getCredentialManager().clearCache();
  return root;
}

export function addSource(root: string, fields: Partial<FolderSourceConfig>): LoadedSource {
  // The given fields win; without an api block, a local source must name its type.
  const config = { name: 'Tracker', slug: 'tracker', type: fields.api ? 'api' : 'mcp', ...fields } as const;
  saveSourceConfig(root, config);
  return loadSourceOrThrow(root, config.slug);
}
