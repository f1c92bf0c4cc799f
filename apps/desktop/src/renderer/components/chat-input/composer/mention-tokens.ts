/*
 * Finds the mentions in a message for three uses: the skills and sources that it names, the badges
 * that are sent along with it, and the tokens for the text field. Skills and sources go through
 * the shared mention helpers, colleagues through a pattern of their own, which badges and tokens
 * have in common.
 */
import type { ContentBadge } from '@velto/core/index';
import { escapeToLine } from '@velto/shared/utils/escape-hidden';
import { extractBadges, findMentionMatches, parseMentions } from '../../../lib/text/mentions.ts';
import type { TextToken } from '../editor/text-field.ts';
import type { MentionProps } from './composer-props.ts';

export function findMentioned(text: string, { skills = [], sources = [] }: MentionProps) {
  const skillSlugs = skills.map(({ slug }) => slug);
  const sourceSlugs = sources.map(({ config }) => config.slug);
  return parseMentions(text, skillSlugs, sourceSlugs);
}

function colleagueBadges(text: string, { colleagues = [] }: MentionProps): ContentBadge[] {
  // An id that no colleague has, or a colleague without a name, gives no badge. "Hi
  // [colleague:a7]" gives start 3 and end 3 + 14 = 17, the index just behind the bracket.
  return [...text.matchAll(/\[colleague:([^\]]+)\]/g)].flatMap(({ 0: rawText, 1: id, index: start }) => {
    const label = colleagues.find((colleague) => colleague.id === id)?.name;
    return label ? [{ type: 'colleague', label, rawText, start, end: start + rawText.length }] : [];
  });
}

/** The send step knows neither colleagues nor the skills of a project folder, and would show their tokens as they are. */
export function findOwnBadges(text: string, props: MentionProps): ContentBadge[] {
  const skills = props.skills?.filter(({ source }) => source === 'project') ?? [];
  const mentions = extractBadges(text, skills, [], props.workspaceId ?? '');
  return [...colleagueBadges(text, props), ...mentions.filter(({ type }) => type === 'skill')];
}

export function findMentionTokens(text: string, { skills = [], sources = [], colleagues }: MentionProps): TextToken[] {
  // Of two entries with the same slug, the later name wins.
  const skillNames = new Map(skills.map(({ slug, metadata }) => [slug, metadata.name]));
  const sourceNames = new Map(sources.map(({ config }) => [config.slug, config.name]));
  const nameOf = (type: string, id: string) => {
    if (type === 'skill') return skillNames.get(id);
    // The whole path: any words can stand in the place of one, and the agent gets them all.
    return type === 'source' ? sourceNames.get(id) : escapeToLine(id);
  };
  const mentions = findMentionMatches(text, [...skillNames.keys()], [...sourceNames.keys()]);
  // Not in the order of the text: colleagues come behind all other mentions. A missing or empty
  // name falls back to the id.
  return [
    ...mentions.map(({ type, id, startIndex, fullMatch }) => ({
      type,
      label: nameOf(type, id) || id,
      from: startIndex,
      to: startIndex + fullMatch.length,
    })),
    ...colleagueBadges(text, { colleagues }).map(({ type, label, start, end }) => ({
      type,
      label,
      from: start,
      to: end,
    })),
  ];
}
