import type { ContentBadge } from '@velto/core/index';

const REMOVED = [
  /<edit_request>[\s\S]*?<\/edit_request>/g,
  /<[^>]+>/g,
  /\[skill:(?:[\w .-]+:)?[\w-]+\]/g,
  /\[source:[\w-]+\]/g,
  /\[(?:file|folder):[^\]]+\]/g,
];

/** What a title can be made of: the user's words without markup and mentions. */
export function sanitizeForTitle(text: string): string {
  const plain = REMOVED.reduce((rest, pattern) => rest.replace(pattern, ''), text);
  return plain.replace(/\s+/g, ' ').trim();
}

/** A mention that is shown with a name keeps that name in the title. */
export const titleInput = (message: string, badges: ContentBadge[] = []): string =>
  badges.reduce((text, { rawText, label }) => (rawText && label ? text.replace(rawText, () => label) : text), message);
