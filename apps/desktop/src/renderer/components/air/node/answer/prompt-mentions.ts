/*
 * Cuts a prompt into plain strings and mentions by matching each pattern over the whole text, then
 * walking the hits by position. Joined again, the parts give the prompt unchanged.
 */
import { MENTION_PATTERNS } from '@velto/shared/mentions/index';

const PATTERNS = { ...MENTION_PATTERNS, colleague: /\[colleague:([^\]]+)\]/g };

export interface PromptMention {
  type: keyof typeof PATTERNS;
  id: string;
  /** As it is stored. */
  text: string;
}

/** The plain runs of a prompt and its mentions, in their order. */
export function splitMentions(prompt: string): (string | PromptMention)[] {
  const types = Object.keys(PATTERNS) as PromptMention['type'][];
  // matchAll throws on a pattern without the g flag, so each entry of PATTERNS needs it. It works
  // on a copy, which leaves the shared lastIndex alone.
  const found = types.flatMap((type) =>
    [...prompt.matchAll(PATTERNS[type])].map(({ 0: text, 1: id = '', index }) => ({
      index,
      mention: { type, id, text },
    })),
  );
  const parts: (string | PromptMention)[] = [];
  let end = 0;
  for (const { index, mention } of found.toSorted((a, b) => a.index - b.index)) {
    // Drops a hit that begins inside the mention taken before it, or its text would appear twice.
    if (index < end) continue;
    parts.push(prompt.slice(end, index), mention);
    end = index + mention.text.length;
  }
  return [...parts, prompt.slice(end)];
}
