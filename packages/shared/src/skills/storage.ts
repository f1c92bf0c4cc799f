import { homedir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { isPathSegment } from '@velto/core/path-segment';
import { isIconUrl } from '../icons/constants.ts';
import { downloadIcon } from '../icons/download.ts';
import { findIconFile } from '../icons/files.ts';
import { needsIconDownload } from '../icons/values.ts';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { listEntityFolders } from '../utils/disk/entity-folders.ts';
import { saveTextFile } from '../utils/disk/file-queue.ts';
import { readTextFile, stampOfFile } from '../utils/disk/files.ts';
import { notePassedOverFile } from '../utils/disk/passed-over-files.ts';
import { getWorkspaceSkillsPath } from '../workspaces/paths.ts';
import { findFreeName, isRecordOurs, listRecords, removeLargeRecord } from '../workspaces/records.ts';
import { formatFrontMatter, setFrontMatterField } from './front-matter.ts';
import { parseSkillFile } from './skill-file.ts';
import type { LoadedSkill, SkillMetadata, SkillSource } from './types.ts';

export { parseSkillFile } from './skill-file.ts';
export type { SkillMetadata } from './types.ts';

/** Always in the home folder, since skills belong to the user and not to one configuration. */
export const GLOBAL_AGENT_SKILLS_DIR: string = join(homedir(), '.velto', 'skills');
export const PROJECT_AGENT_SKILLS_DIR = '.agents/skills';
export const SKILLS_CACHE_TTL = 5 * 60 * 1000;

const SKILL_FILE = 'SKILL.md';

/** Merged lists: every message that may mention a skill reads one. */
const cache = new Map<string, { skills: LoadedSkill[]; builtAt: number; stamp: string }>();

/** Nobody watches the folders outside the workspace, and a skill that was just written there is mentioned at once. */
const stampOfTier = (tierDir: string): string =>
  listNames(tierDir)
    .map((slug) => `${slug} ${stampOfFile(join(tierDir, slug, SKILL_FILE))}`)
    .join('\n');

export function loadSkillFromDir(tierDir: string, slug: string, source: SkillSource): LoadedSkill | null {
  if (!isPathSegment(slug)) return null;
  const path = join(tierDir, slug);
  try {
    const file = parseSkillFile(readTextFile(join(path, SKILL_FILE)) ?? '');
    if (!file) {
      // What a repository brings may be meant for other programs.
      if (source !== 'project') notePassedOverFile(join(path, SKILL_FILE));
      return null;
    }
    // A repository's own skills are listed as soon as a chat works in it, which must tell no other machine.
    if (source === 'project' && isIconUrl(file.metadata.icon)) delete file.metadata.icon;
    const iconPath = findIconFile(path);
    return { slug, metadata: file.metadata, content: file.body, ...(iconPath && { iconPath }), path, source };
  } catch {
    return null;
  }
}

export function loadSkillsFromDir(tierDir: string, source: SkillSource): LoadedSkill[] {
  return listNames(tierDir).flatMap((slug) => loadSkillFromDir(tierDir, slug, source) ?? []);
}

export function loadSkill(root: string, slug: string): LoadedSkill | null {
  return loadSkillFromDir(getWorkspaceSkillsPath(root), slug, 'workspace');
}

export function loadWorkspaceSkills(root: string): LoadedSkill[] {
  return loadSkillsFromDir(getWorkspaceSkillsPath(root), 'workspace');
}

/** Global, workspace and project skills; of those with one slug the last counts, in the place of the first. */
export function loadAllSkills(root: string, projectRoot?: string | null): LoadedSkill[] {
  const key = `${root}::${projectRoot ?? ''}`;
  const projectSkills = projectRoot && join(projectRoot, PROJECT_AGENT_SKILLS_DIR);
  const others = [GLOBAL_AGENT_SKILLS_DIR, projectSkills].map((folder) => folder && stampOfTier(folder));
  // A list that was read while the workspace's drive was away holds no longer than that.
  const stamp = [stampOfFile(getWorkspaceSkillsPath(root)), ...others].join('\n\n');
  const cached = cache.get(key);
  if (cached?.stamp === stamp && Date.now() - cached.builtAt < SKILLS_CACHE_TTL) return cached.skills;
  const tiers = [
    loadSkillsFromDir(GLOBAL_AGENT_SKILLS_DIR, 'global'),
    loadWorkspaceSkills(root),
    projectSkills ? loadSkillsFromDir(projectSkills, 'project') : [],
  ];
  const skills = [...new Map(tiers.flat().map((skill) => [skill.slug, skill])).values()];
  cache.set(key, { skills, builtAt: Date.now(), stamp });
  return skills;
}

export function loadSkillBySlug(root: string, slug: string, projectRoot?: string | null): LoadedSkill | null {
  const projectSkill = projectRoot && loadSkillFromDir(join(projectRoot, PROJECT_AGENT_SKILLS_DIR), slug, 'project');
  return projectSkill || loadSkill(root, slug) || loadSkillFromDir(GLOBAL_AGENT_SKILLS_DIR, slug, 'global');
}

export function invalidateSkillsCache(): void {
  cache.clear();
}

/** Returns the skill as it was written, perhaps under a slug with a number. */
export async function createSkill(
  root: string,
  slug: string,
  metadata: SkillMetadata,
  content = '',
): Promise<LoadedSkill | null> {
  if (!isPathSegment(slug)) throw new Error(`Invalid skill slug: ${slug}`);
  const written = findFreeName(root, 'skill', slug);
  const folder = getSkillPath(root, written);
  makeFolder(folder);
  saveTextFile(join(folder, SKILL_FILE), formatFrontMatter(metadata, content));
  if (metadata.icon && isIconUrl(metadata.icon)) await downloadSkillIcon(folder, metadata.icon);
  invalidateSkillsCache();
  return loadSkill(root, written);
}

export function renameSkill(root: string, slug: string, name: string): void {
  if (!skillExists(root, slug)) throw new Error(`Skill not found: ${slug}`);
  // Without a name the file would no longer count as a skill.
  if (!name.trim()) throw new Error('A skill needs a name');
  const file = join(getSkillPath(root, slug), SKILL_FILE);
  saveTextFile(file, setFrontMatterField(readTextFile(file) ?? '', 'name', name.trim()));
  invalidateSkillsCache();
}

export async function deleteSkill(root: string, slug: string): Promise<boolean> {
  try {
    return await removeLargeRecord(root, 'skill', slug);
  } finally {
    invalidateSkillsCache();
  }
}

export function skillExists(root: string, slug: string): boolean {
  return isRecordOurs(root, 'skill', slug);
}

export function listSkillSlugs(root: string): string[] {
  return listRecords(root, 'skill');
}

export function getSkillIconPath(root: string, slug: string): string | null {
  return isPathSegment(slug) ? (findIconFile(getSkillPath(root, slug)) ?? null) : null;
}

export async function downloadSkillIcon(skillDir: string, iconUrl: string): Promise<string | null> {
  return (await downloadIcon(skillDir, iconUrl, 'Skills')) ?? null;
}

export function skillNeedsIconDownload(skill: LoadedSkill): boolean {
  return needsIconDownload(skill.metadata.icon, skill.iconPath);
}

function getSkillPath(root: string, slug: string): string {
  return join(getWorkspaceSkillsPath(root), slug);
}

function listNames(folder: string): string[] {
  return attempt(() => listEntityFolders(folder), []);
}
