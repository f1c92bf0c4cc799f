/*
 * Keeps the plans of a session as Markdown files in its plans folder. Saving makes the folder,
 * picks a free name if none is given and writes the rendered plan; loading parses the text again,
 * with the file name as the plan's id. Names that come from callers must be single path segments:
 * saving throws on others, while loading and deleting answer null or false. A missing folder reads
 * as one without plans.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { isPathSegment } from '@velto/core/path-segment';
import { noteRemoved } from '../../utils/disk/file-changes.ts';
import { atomicWriteFileSync } from '../../utils/disk/files.ts';
import { getSessionPlansPath, mayHoldPlans } from '../paths.ts';
import { formatPlanAsMarkdown, parsePlanFromMarkdown } from './plan-markdown.ts';
import type { Plan } from './plan-markdown.ts';

export * from './plan-markdown.ts';

const MAX_SLUG_LENGTH = 40;

export interface PlanFileInfo {
  name: string;
  path: string;
  /** 0 when unknown. */
  modifiedAt: number;
}

/**
 * Joins the UTC day and a slug of the title, or of the first 50 characters of the context if there
 * is no title. The name has no extension and is not reserved until the file is written.
 */
export function generatePlanFileName(plan: Pick<Plan, 'title' | 'context'>, plansDir: string): string {
  const source = plan.title || plan.context?.slice(0, 50) || 'untitled';
  const base = `${new Date().toISOString().slice(0, 10)}-${slugify(source)}`;
  let name = base;
  // Counts from 2 because the bare name stands for the first: with `x.md` and `x-2.md` there, the
  // result is `x-3`.
  for (let number = 2; existsSync(join(plansDir, `${name}.md`)); number++) name = `${base}-${number}`;
  return name;
}

/** Returns the path of the written file. */
export function savePlanToFile(root: string, sessionId: string, plan: Plan, fileName?: string): string {
  const folder = ensurePlansDir(root, sessionId);
  // A given name is used as it is, without the search for a free number.
  const path = planPath(folder, fileName ?? generatePlanFileName(plan, folder));
  atomicWriteFileSync(path, formatPlanAsMarkdown(plan));
  return path;
}

export function loadPlanFromFile(root: string, sessionId: string, fileName: string): Plan | null {
  // Checked here as well because planPath would throw, and callers expect null.
  if (!isPathSegment(fileName)) return null;
  return readPlan(planPath(getSessionPlansPath(root, sessionId), fileName), fileName);
}

export function loadPlanFromPath(path: string): Plan | null {
  return readPlan(path, basename(path).replace('.md', '') || 'unknown');
}

/** Newest first. */
export function listPlanFiles(root: string, sessionId: string): PlanFileInfo[] {
  const folder = getSessionPlansPath(root, sessionId);
  return listPlanNames(folder)
    .map((name) => {
      const path = join(folder, name);
      // A file can vanish between the reading of the folder and this call; it then gets 0 and
      // sorts last.
      return {
        name: name.replace('.md', ''),
        path,
        modifiedAt: statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0,
      };
    })
    .toSorted((a, b) => b.modifiedAt - a.modifiedAt);
}

export function countPlanFiles(plansDir: string): number {
  return mayHoldPlans(plansDir) ? listPlanNames(plansDir).length : 0;
}

export function getMostRecentPlanFile(root: string, sessionId: string): PlanFileInfo | null {
  return listPlanFiles(root, sessionId)[0] ?? null;
}

export function deletePlanFile(root: string, sessionId: string, fileName: string): boolean {
  // Becomes false for a bad name, so the check below covers both that and a missing file.
  const path = isPathSegment(fileName) && planPath(getSessionPlansPath(root, sessionId), fileName);
  if (!path || !existsSync(path)) return false;
  rmSync(path);
  noteRemoved(path);
  return true;
}

export function ensurePlansDir(root: string, sessionId: string): string {
  const folder = getSessionPlansPath(root, sessionId);
  mkdirSync(folder, { recursive: true });
  return folder;
}

function readPlan(path: string, id: string): Plan | null {
  return attempt(() => parsePlanFromMarkdown(readFileSync(path, 'utf8'), id), null);
}

function listPlanNames(folder: string): string[] {
  return attempt(() => readdirSync(folder).filter((name) => name.endsWith('.md')), []);
}

/** Agents name these files; none may reach beyond the plans folder. */
function planPath(folder: string, fileName: string): string {
  if (!isPathSegment(fileName)) throw new Error(`Invalid plan file name: ${fileName}`);
  return join(folder, `${fileName}.md`);
}

function slugify(text: string): string {
  // Whitespace turns into hyphens only after the forbidden characters are gone, and runs of
  // hyphens are joined last: 'a / b' becomes 'a  b' and then 'a-b'.
  const slug = text
    .toLowerCase()
    // oxlint-disable-next-line no-control-regex
    .replace(/[/\\:*?"<>|\u0000-\u001F\u007F]/g, '')
    .replace(/\s+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '');
  // The cut can end on a hyphen that stood inside the slug, so the end is trimmed once more.
  return slug.slice(0, MAX_SLUG_LENGTH).replace(/-$/, '');
}
