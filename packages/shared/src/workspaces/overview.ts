/*
 * Puts together what is known of a workspace from its configuration and the folders in it. Loading
 * and summing up both start from loadWorkspaceConfig and give null without a configuration, before
 * they look at sources or sessions. Loading also prepares the folder, while the summary just
 * gathers values; the icon is looked up separately.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { WorkspaceConfig } from '../config/types.ts';
import { findIconFile } from '../icons/files.ts';
import { foldersIn } from '../utils/disk/names-in.ts';
import { loadWorkspaceConfig } from './config.ts';
import { getWorkspaceSessionsPath, getWorkspaceSkillsPath, getWorkspaceSourcesPath } from './paths.ts';
import { OWN_FOLDER } from './places.ts';
import { ensurePluginManifest } from './plugin-manifest.ts';
import { extractWorkspaceSlugFromPath } from './slug.ts';

interface LoadedWorkspace {
  config: WorkspaceConfig;
  sourceSlugs: string[];
  sessionCount: number;
}

interface WorkspaceSummary {
  slug: string;
  name: string;
  sourceCount: number;
  sessionCount: number;
  createdAt: number;
  updatedAt: number;
}

export function loadWorkspace(rootPath: string): LoadedWorkspace | null {
  const config = loadWorkspaceConfig(rootPath);
  if (!config) return null;
  // Comes after the check, so that a folder without a configuration gets neither a manifest nor a
  // skills folder from here.
  ensurePluginManifest(rootPath, config.name);
  // With recursive, a folder that already exists is no error, and loading can be repeated.
  mkdirSync(getWorkspaceSkillsPath(rootPath), { recursive: true });
  const sourceSlugs = foldersIn(getWorkspaceSourcesPath(rootPath));
  return { config, sourceSlugs, sessionCount: foldersIn(getWorkspaceSessionsPath(rootPath)).length };
}

export function getWorkspaceSummary(rootPath: string): WorkspaceSummary | null {
  const config = loadWorkspaceConfig(rootPath);
  if (!config) return null;
  const { name, createdAt, updatedAt } = config;
  // An empty slug counts as a missing one and is replaced by one from the path and the id.
  return {
    slug: config.slug || extractWorkspaceSlugFromPath(rootPath, config.id),
    name,
    sourceCount: foldersIn(getWorkspaceSourcesPath(rootPath)).length,
    sessionCount: foldersIn(getWorkspaceSessionsPath(rootPath)).length,
    createdAt,
    updatedAt,
  };
}

/** The chosen picture, else one that the folder has of its own. */
export function findWorkspaceIcon(rootPath: string): string | undefined {
  return findIconFile(join(rootPath, OWN_FOLDER)) ?? findIconFile(rootPath);
}
