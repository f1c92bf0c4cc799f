/*
 * Derives the places of a project's files from the workspace root and the slug. The config, assets
 * and memory paths all build on `getProjectPath`, so each of them throws for a slug that is no
 * plain path segment.
 */
import { join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { getRecordsPath, isRecordOurs } from '../workspaces/records.ts';

export const MEMORY_FILENAME = 'MEMORY.md';

export function getWorkspaceProjectsPath(root: string): string {
  return getRecordsPath(root, 'project');
}

/** Throws for a slug that would lead out of the projects folder. */
export function getProjectPath(root: string, slug: string): string {
  if (!isPathSegment(slug)) throw new Error(`Invalid project slug: ${slug}`);
  return join(getWorkspaceProjectsPath(root), slug);
}

export function getProjectConfigPath(root: string, slug: string): string {
  return join(getProjectPath(root, slug), 'config.json');
}

/**
 * For a slug such as `..` this is false instead of an error, which lets `loadProject` answer null.
 */
export function projectExists(root: string, slug: string): boolean {
  return isRecordOurs(root, 'project', slug);
}

export function getProjectAssetsPath(root: string, slug: string): string {
  return join(getProjectPath(root, slug), 'assets');
}

export function getProjectMemoryPath(root: string, slug: string): string {
  return join(getProjectPath(root, slug), MEMORY_FILENAME);
}

export function ensureProjectsDir(root: string): string {
  const folder = getWorkspaceProjectsPath(root);
  makeFolder(folder);
  return folder;
}

/**
 * Listing calls this as well as uploading, so an assets folder that went missing is made again.
 */
export function ensureProjectAssetsDir(root: string, slug: string): string {
  const folder = getProjectAssetsPath(root, slug);
  makeFolder(folder);
  return folder;
}
