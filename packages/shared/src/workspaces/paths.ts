import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { folderOf } from './places.ts';

/** Workspaces hold the user's work, so they stay in the home folder when `VELTO_CONFIG_DIR` moves the settings. */
export const DEFAULT_WORKSPACES_DIR: string = join(homedir(), '.velto', 'workspaces');

export function getDefaultWorkspacesDir(): string {
  return DEFAULT_WORKSPACES_DIR;
}

export function ensureDefaultWorkspacesDir(): void {
  mkdirSync(DEFAULT_WORKSPACES_DIR, { recursive: true });
}

/** The folder that a bare workspace name stands for. */
export function getWorkspacePath(id: string): string {
  return join(DEFAULT_WORKSPACES_DIR, id);
}

export function getWorkspaceSourcesPath(rootPath: string): string {
  return folderOf(rootPath, 'sources');
}

export function getWorkspaceSessionsPath(rootPath: string): string {
  return folderOf(rootPath, 'sessions');
}

export function getWorkspaceSkillsPath(rootPath: string): string {
  return folderOf(rootPath, 'skills');
}
