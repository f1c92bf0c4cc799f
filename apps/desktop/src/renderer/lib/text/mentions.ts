import type { ContentBadge } from '@velto/core/index';
import { AGENTS_PLUGIN_NAME, MENTION_PATTERNS, parseMentions, stripAllMentions } from '@velto/shared/mentions/index';
import type { LoadedSkill } from '@velto/shared/skills/types';
import type { LoadedSource } from '@velto/shared/sources/types';
import { getSkillIconSync, getSourceIconSync } from '../icons/icon-strings.ts';

export { parseMentions } from '@velto/shared/mentions/index';

type MentionType = keyof typeof MENTION_PATTERNS;

export interface MentionMatch {
  type: MentionType;
  /** The slug, or the path as it is written. */
  id: string;
  fullMatch: string;
  startIndex: number;
}

/** A badge's icon goes into the session's file with every mention. */
const MAX_BADGE_ICON_LENGTH = 16 * 1024;
/** Stored for good, so it has to hold in light and in dark. */
const BADGE_ICON_COLOR = '#888888';

const scan = (text: string, type: MentionType): MentionMatch[] =>
  [...text.matchAll(MENTION_PATTERNS[type])].map(({ 0: fullMatch, 1: id = '', index }) => ({
    type,
    id,
    fullMatch,
    startIndex: index,
  }));

export function findMentionMatches(
  text: string,
  skillSlugs: readonly string[],
  sourceSlugs: readonly string[],
): MentionMatch[] {
  return [
    ...scan(text, 'source').filter(({ id }) => sourceSlugs.includes(id)),
    ...scan(text, 'skill').filter(({ id }) => skillSlugs.includes(id)),
    ...scan(text, 'file'),
    ...scan(text, 'folder'),
  ].toSorted((a, b) => a.startIndex - b.startIndex);
}

export const hasMentions = (text: string, skillSlugs: readonly string[], sourceSlugs: readonly string[]): boolean =>
  findMentionMatches(text, skillSlugs, sourceSlugs).length > 0;

/** Takes each such mention out with one space beside it; lists and code keep their form. */
export function removeMention(text: string, type: MentionType, id: string): string {
  const matches = scan(text, type).filter((match) => match.id === id);
  return matches.reduceRight((rest, { startIndex, fullMatch }) => {
    const before = rest.slice(0, startIndex);
    const after = rest.slice(startIndex + fullMatch.length);
    if (after.startsWith(' ')) return before + after.slice(1);
    // The space before it may be all that parts two words.
    return /^[\p{L}\p{N}[]/u.test(after) ? before + after : before.replace(/ $/, '') + after;
  }, text);
}

const withIcon = (icon: string | null) => (icon && icon.length <= MAX_BADGE_ICON_LENGTH ? { iconDataUrl: icon } : {});

/** Loads no icon: a badge gets what is known already. Icons are known by the workspace's id, skills by its slug. */
export function extractBadges(
  text: string,
  skills: readonly LoadedSkill[],
  sources: readonly LoadedSource[],
  workspaceSlug: string,
  workspaceId = workspaceSlug,
): ContentBadge[] {
  const skillBySlug = new Map(skills.map((skill) => [skill.slug, skill]));
  const configBySlug = new Map(sources.map(({ config }) => [config.slug, config]));
  const describe = ({ type, id }: MentionMatch): Partial<ContentBadge> & { label: string } => {
    const skill = type === 'skill' && skillBySlug.get(id);
    if (skill) {
      const plugin = skill.source === 'workspace' ? workspaceSlug : AGENTS_PLUGIN_NAME;
      const icon = getSkillIconSync(skill, workspaceId, BADGE_ICON_COLOR);
      return { label: skill.metadata.name || id, rawText: `[skill:${plugin}:${id}]`, ...withIcon(icon) };
    }
    const config = type === 'source' && configBySlug.get(id);
    if (!config) return { label: id.split(/[\\/]/).at(-1) || id, filePath: id };
    return { label: config.name || id, ...withIcon(getSourceIconSync({ config, workspaceId }, BADGE_ICON_COLOR)) };
  };
  return findMentionMatches(text, [...skillBySlug.keys()], [...configBySlug.keys()]).map((match) => ({
    type: match.type,
    rawText: match.fullMatch,
    start: match.startIndex,
    end: match.startIndex + match.fullMatch.length,
    ...describe(match),
  }));
}

/** @deprecated Use `parseMentions`. */
export const parseSkillMentions = (text: string, skillSlugs: readonly string[]): string[] =>
  parseMentions(text, skillSlugs, []).skills;

/** @deprecated Use `stripAllMentions`. */
export const stripSkillMentions = stripAllMentions;
