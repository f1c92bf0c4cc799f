import type { StoredMessage } from '@velto/core/index';
import { namesChat } from '@velto/core/message-rules';
import { MENTION_PATTERNS } from '../../mentions/index.ts';

const MAX_PREVIEW_LENGTH = 150;
/** Some people paste megabytes, and the preview is made at every save. */
const MAX_EXAMINED_LENGTH = 8000;

const EDIT_REQUEST = { start: '<edit_request>', end: '</edit_request>' };

const REMOVED = [/<[^>]+>/g, ...Object.values(MENTION_PATTERNS)];

/** The start of the first user message, without markup and mentions. */
export function extractPreview(messages: readonly StoredMessage[]): string | undefined {
  return previewOf(messages.find((message) => message.type === 'user' && namesChat(message))?.content);
}

export function previewOf(content: string | undefined): string | undefined {
  return plainWords(content ?? '').slice(0, MAX_PREVIEW_LENGTH) || undefined;
}

/** As much of a message's start as a title or a preview can need, without what an edit adds for the agent. */
export const startOfMessage = (content: string): string => removeEditRequests(content).slice(0, MAX_EXAMINED_LENGTH);

/** The user's own words at the start of a message, on one line. */
export function plainWords(content: string): string {
  const plain = REMOVED.reduce((rest, pattern) => rest.replace(pattern, ''), startOfMessage(content));
  return plain.replace(/\s+/g, ' ').trim();
}

/** A pattern would search the whole rest of a long text again for every block that is never closed. */
function removeEditRequests(text: string): string {
  let kept = '';
  for (let position = 0; ;) {
    const start = text.indexOf(EDIT_REQUEST.start, position);
    const end = start < 0 ? -1 : text.indexOf(EDIT_REQUEST.end, start);
    if (end < 0) return kept + text.slice(position);
    kept += text.slice(position, start);
    position = end + EDIT_REQUEST.end.length;
  }
}
