import type { StoredMessage } from '@velto/core/index';

const MAX_PREVIEW_LENGTH = 150;
/** Some people paste megabytes, and the preview is made at every save. */
const MAX_EXAMINED_LENGTH = 20_000;

const REMOVED = [
  /<[^>]+>/g,
  /\[skill:(?:[\w-]+:)?[\w-]+\]/g,
  /\[source:[\w-]+\]/g,
  /\[file:[^\]]+\]/g,
  /\[folder:[^\]]+\]/g,
];

/** The start of the first user message, without markup and mentions. */
export function extractPreview(messages: readonly StoredMessage[]): string | undefined {
  const content = messages.find((message) => message.type === 'user')?.content;
  if (!content) return undefined;
  const text = content.replace(/<edit_request>[\s\S]*?<\/edit_request>/g, '').slice(0, MAX_EXAMINED_LENGTH);
  const plain = REMOVED.reduce((rest, pattern) => rest.replace(pattern, ''), text);
  return plain.replace(/\s+/g, ' ').trim().slice(0, MAX_PREVIEW_LENGTH) || undefined;
}
