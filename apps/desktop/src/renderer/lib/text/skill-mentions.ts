// The former way to name a skill: "@slug". New code uses the bracket form of `mentions.ts`.
const AT_MENTION = /(?:^|\s)@([\w-]+)/g;

export function parseSkillMentions(text: string, skillSlugs: readonly string[]): string[] {
  const named = new Set([...text.matchAll(AT_MENTION)].map(([, slug = '']) => slug));
  return [...named].filter((slug) => skillSlugs.includes(slug));
}

export const stripSkillMentions = (text: string): string =>
  text.replaceAll(AT_MENTION, '').replaceAll(/\s+/g, ' ').trim();
