import { attempt } from '@velto/core/attempt';
import { tryParseJson } from '@velto/shared/utils/try-parse-json';

/** The record or list that a text holds, if it holds one. */
export function parseJsonContainer(text: string): object | undefined {
  const trimmed = text.trim();
  return /^[[{]/.test(trimmed) ? (tryParseJson(trimmed) as object | undefined) : undefined;
}

const LONGEST_TREE = 1_000_000;

/** What is worth unfolding. A larger one is read as text, which is drawn line by line. */
export const parseJsonTree = (text: string): object | undefined =>
  text.length > LONGEST_TREE ? undefined : parseJsonContainer(text);

/** Each level is an element inside another, and a few thousand overflow the stack of whoever draws them. */
const MOST_LEVELS = 100;

function toText(value: unknown): string {
  return attempt(() => JSON.stringify(value), '…');
}

/** Opens up JSON that stands as text inside JSON, as tools like to answer. What lies too deep is left as text. */
export function deepParseJson(value: unknown, level = 0): unknown {
  if (typeof value !== 'object' || value === null) {
    const parsed = typeof value === 'string' && level < MOST_LEVELS && parseJsonContainer(value);
    return parsed ? deepParseJson(parsed, level) : value;
  }
  if (level === MOST_LEVELS) return toText(value);
  const open = (member: unknown) => deepParseJson(member, level + 1);
  if (Array.isArray(value)) return value.map(open);
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, open(member)]));
}
