/*
 * Finds the skills that a message calls for and rewrites its mentions as plain words. The result
 * holds the paths of the instruction files, the slugs that could not be matched and the readable
 * text. The paths then go into `skillDirective`, which turns them into an order to read those
 * files first. Skills are loaded from disk at each call, so a skill added between two messages is
 * found.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import {
  parseMentions,
  resolveFileMentions,
  resolveSkillMentions,
  resolveSourceMentions,
} from '../../mentions/index.ts';
import { loadAllSkills } from '../../skills/storage.ts';

export interface SkillMentionResolution {
  missingSkills: string[];
  /** Slug to `SKILL.md`, in the order of first mention. */
  skillPaths: Map<string, string>;
  /** The user's text with its mentions in words. */
  cleanMessage: string;
}

interface MentionContext {
  workspaceRoot: string;
  projectRoot?: string;
  workingDirectory: string;
  extraSkillSlugs: string[];
  onDebug: (message: string) => void;
}

/**
 * Stands in for the user's words when the cleaned text is empty but at least one skill file was
 * found, so that the message isn't blank.
 */
const FOLLOW_SKILLS = 'Follow the skill instructions from the files listed above.';

export function resolveMentions(message: string, context: MentionContext): SkillMentionResolution {
  const skills = loadAllSkills(context.workspaceRoot, context.projectRoot);
  const bySlug = new Map(skills.map((skill) => [skill.slug, skill]));
  const mentions = parseMentions(message, [...bySlug.keys()], []);
  // The set removes duplicates and keeps the order: mentioned skills first, then the extra ones.
  // An extra slug that matches no loaded skill is dropped here silently and doesn't appear among
  // the missing skills.
  const slugs = new Set([...mentions.skills, ...context.extraSkillSlugs.filter((slug) => bySlug.has(slug))]);
  const skillPaths = new Map<string, string>();
  for (const slug of slugs) {
    const path = join(bySlug.get(slug)?.path ?? '', 'SKILL.md');
    // A skill whose file is gone is only logged: it gets no path, and `missingSkills` doesn't name
    // it either.
    if (existsSync(path)) skillPaths.set(slug, path);
    else context.onDebug(`[extractSkillPaths] SKILL.md not found: ${path}`);
  }
  const names = new Map(skills.map(({ slug, metadata }) => [slug, metadata.name]));
  // Skill mentions are replaced first, then sources, then files; each step works on the text that
  // the one before left.
  const text = resolveSourceMentions(resolveSkillMentions(message, names));
  const cleanMessage = resolveFileMentions(text, context.workingDirectory).trim();
  return {
    missingSkills: mentions.invalidSkills,
    skillPaths,
    cleanMessage: cleanMessage || (skillPaths.size > 0 ? FOLLOW_SKILLS : ''),
  };
}

/** A retry carries old messages along, whose skills may be gone by now; its own were resolved the first time. */
export const unresolved = (message: string): SkillMentionResolution => ({
  missingSkills: [],
  skillPaths: new Map(),
  cleanMessage: message,
});

export function skillDirective(skillPaths: ReadonlyMap<string, string>): string {
  // Empty text rather than a heading without files, so that a caller can filter the part out.
  if (skillPaths.size === 0) return '';
  return [
    "Before proceeding with the user's request, you MUST read the following skill instruction files using the Read tool or `cat` via Bash:",
    ...[...skillPaths].map(([slug, path]) => `- ${path} (skill: ${slug})`),
    '',
    'Do not take any other action until you have read these files.',
  ].join('\n');
}
