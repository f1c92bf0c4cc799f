import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { isPathSegment } from '@velto/core/path-segment';
import { isCssColor } from '../colors/css-color.ts';
import { debug } from '../utils/debug.ts';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { saveTextFile } from '../utils/disk/file-queue.ts';
import { readJsonFileSync } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { mergeList } from '../utils/merge-json.ts';
import { toPlainLetters } from '../utils/plain-letters.ts';
import { readName } from '../utils/read-name.ts';
import { notePassedOverFile } from '../utils/disk/passed-over-files.ts';
import { isWorkspaceAway } from '../utils/disk/workspace-presence.ts';
import { openPath, storePath } from '../workspaces/inside.ts';
import { findFreeName, listRecords, removeRecord } from '../workspaces/records.ts';
import {
  ensureProjectAssetsDir,
  ensureProjectsDir,
  getProjectAssetsPath,
  getProjectConfigPath,
  getProjectPath,
  projectExists,
} from './paths.ts';
import type { CreateProjectInput, KanbanColumnDef, LoadedProject, ProjectConfig, ProjectPatch } from './types.ts';

export * from './assets.ts';
export * from './memory.ts';
export * from './paths.ts';
export type * from './types.ts';

const MAX_SLUG_LENGTH = 50;

/** Windows paint with these texts, and one that names a picture would be loaded from wherever it lies. */
function dropUnsoundColor<Name extends string>(record: { [name in Name]?: unknown }, name: Name): void {
  const color = record[name];
  if (typeof color !== 'string' || !isCssColor(color)) delete record[name];
}

/** People and agents edit the file. A list where windows expect a text would take all projects from their screen. */
function readText(stored: unknown): string | undefined {
  if (stored == null) return undefined;
  return typeof stored === 'string' ? stored : JSON.stringify(stored);
}

function readColumn(stored: unknown, index: number): KanbanColumnDef {
  const column = isRecord(stored) ? stored : { name: stored };
  dropUnsoundColor(column, 'color');
  const id = readName(column.id, readName(column.name, `column-${index + 1}`));
  return { ...column, id, name: readName(column.name, '') };
}

export function loadProjectConfig(root: string, slug: string): ProjectConfig | null {
  if (!projectExists(root, slug)) return null;
  try {
    const config = readJsonFileSync(getProjectConfigPath(root, slug));
    if (!isRecord(config)) throw new Error('It holds no project');
    dropUnsoundColor(config, 'colorTheme');
    const { workingDirectory, kanbanColumns } = config;
    return {
      ...(config as unknown as ProjectConfig),
      // Without one, the chats of no project would count as its own, and go when it is deleted with its chats.
      id: readName(config.id, slug),
      name: readName(config.name, slug),
      description: readText(config.description),
      details: readText(config.details),
      workingDirectory: typeof workingDirectory === 'string' ? openPath(root, workingDirectory) : undefined,
      kanbanColumns: Array.isArray(kanbanColumns) ? kanbanColumns.map(readColumn) : undefined,
      // Somebody renamed or copied the folder: a change would miss it, or land in the original.
      slug,
    };
  } catch (error) {
    debug('[loadProjectConfig] Failed to read project config:', slug, error);
    notePassedOverFile(getProjectConfigPath(root, slug));
    return null;
  }
}

/** Returns the record with the time of this change. */
export function saveProjectConfig(root: string, config: ProjectConfig): ProjectConfig {
  const { workingDirectory } = config;
  const saved = { ...config, updatedAt: Date.now() };
  const stored = {
    ...saved,
    ...(workingDirectory && { workingDirectory: storePath(root, workingDirectory) }),
  };
  makeFolder(getProjectPath(root, config.slug));
  saveTextFile(getProjectConfigPath(root, config.slug), JSON.stringify(stored, null, 2));
  return saved;
}

export function loadProject(root: string, slug: string): LoadedProject | null {
  const config = loadProjectConfig(root, slug);
  return (
    config && {
      config,
      folderPath: getProjectPath(root, slug),
      assetsPath: getProjectAssetsPath(root, slug),
      workspaceRootPath: root,
      workspaceId: basename(root),
    }
  );
}

export function loadProjectById(root: string, projectId: string): LoadedProject | null {
  return loadWorkspaceProjects(root).find((project) => project.config.id === projectId) ?? null;
}

export function loadWorkspaceProjects(root: string): LoadedProject[] {
  if (isWorkspaceAway(root)) return [];
  // A drive that can only be read has none to list.
  attempt(() => ensureProjectsDir(root));
  return listRecords(root, 'project').flatMap((slug) => loadProject(root, slug) ?? []);
}

export function generateProjectSlug(root: string, name: string): string {
  const base =
    toPlainLetters(name)
      .replace(/[^a-z0-9]+/g, '-')
      .replace(/^-|-$/g, '')
      .slice(0, MAX_SLUG_LENGTH) || 'project';
  return findFreeName(root, 'project', base);
}

export function createProject(root: string, input: CreateProjectInput): ProjectConfig {
  const { name, description, workingDirectory, details, colorTheme } = input;
  const now = Date.now();
  const config = saveProjectConfig(root, {
    id: `proj_${randomUUID().slice(0, 8)}`,
    slug: generateProjectSlug(root, name),
    name,
    description,
    workingDirectory,
    details,
    colorTheme,
    createdAt: now,
    updatedAt: now,
  });
  ensureProjectAssetsDir(root, config.slug);
  return config;
}

export function updateProject(root: string, slug: string, patch: ProjectPatch, basedOn?: ProjectPatch): ProjectConfig {
  const old = loadProjectConfig(root, slug);
  if (!old) throw new Error(`Project not found: ${slug}`);
  const { id, createdAt } = old;
  const next = { ...old, ...patch, id, slug, createdAt } as ProjectConfig;
  if (patch.kanbanColumns)
    next.kanbanColumns = mergeList(basedOn?.kanbanColumns, patch.kanbanColumns, old.kanbanColumns);
  return saveProjectConfig(root, next);
}

/** Sessions keep their link to it; unbind them afterwards. */
export function deleteProject(root: string, slug: string): void {
  if (!isPathSegment(slug)) throw new Error(`Invalid project slug: ${slug}`);
  removeRecord(root, 'project', slug);
}
