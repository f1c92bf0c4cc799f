/*
 * Gathers the unsent notes of a chat and turns them into the Markdown section that goes out below
 * the user's text. Fresh notes are formatted directly, while a section that is already inside a
 * message is parsed into items and formatted again, so both end in one numbering and one layout.
 * Callers flatten the notes to one line first, because the formatter does that only for the
 * quotes.
 */
import type { Message } from '@velto/core/index';
import {
  extractAnnotationSelectedText,
  getAnnotationNoteText,
  isAnnotationFollowUpSent,
  normalizeFollowUpText,
} from '@velto/ui';

export interface PendingFollowUpAnnotation {
  messageId: string;
  annotationId: string;
  note: string;
  selectedText: string;
  createdAt: number;
  color?: string;
  meta?: Record<string, unknown>;
}

type Item = Pick<PendingFollowUpAnnotation, 'note' | 'selectedText'>;

/** The notes that go out with the next message, oldest first. */
export function collectPendingFollowUps(messages: Message[]): PendingFollowUpAnnotation[] {
  const pending: PendingFollowUpAnnotation[] = [];
  for (const { id: messageId, content, annotations } of messages) {
    for (const annotation of annotations ?? []) {
      const note = getAnnotationNoteText(annotation);
      if (!note || isAnnotationFollowUpSent(annotation)) continue;
      const { id: annotationId, createdAt, style, meta } = annotation;
      const selectedText = extractAnnotationSelectedText(annotation, content);
      pending.push({ messageId, annotationId, note, selectedText, createdAt, color: style?.color, meta });
    }
  }
  // The sort is stable, so notes of the same time keep the order of their messages.
  return pending.toSorted((a, b) => a.createdAt - b.createdAt);
}

export function formatFollowUpSection(followUps: Item[], { includeTopSeparator = true } = {}): string {
  if (followUps.length === 0) return '';
  const items = followUps.map(
    ({ selectedText, note }, index) => `> [#${index + 1}] ${normalizeFollowUpText(selectedText)}\n→ ${note}`,
  );
  return `${includeTopSeparator ? '---\n\n' : ''}**Follow-ups**\n\n${items.join('\n\n---\n\n')}`;
}

const HEADING = /\*\*Follow-ups\*\*|Follow-up annotations:/i;
/**
 * The quote runs to the first arrow, and the note to a separator that is followed by another
 * number, or to the end. A --- inside a note that no [#n] follows therefore stays part of the
 * note.
 */
const ITEM = /\[#\d+\]([^→]*)→([\s\S]*?)(?=---\s*>?\s*\[#\d+\]|$)/g;

/** Rebuilds the section of a message in its one form; a message without one stays as it is. */
export function normalizeFollowUpsMarkdown(message: string): string {
  const text = message.replaceAll('\r\n', '\n');
  const heading = HEADING.exec(text);
  if (!heading) return message;
  // The old numbers are dropped here and given anew by position, so [#5] and [#9] become [#1] and
  // [#2].
  const items = [...text.slice(heading.index).matchAll(ITEM)]
    .map(([, quote = '', note = '']) => ({ selectedText: quote.trim(), note: normalizeFollowUpText(note) }))
    .filter(({ selectedText, note }) => selectedText && note);
  if (items.length === 0) return message;
  const prefix = text.slice(0, heading.index).trimEnd();
  // Only the last line counts: after 'Hi' and '---' the section brings no separator of its own.
  const isSeparated = prefix.split('\n').at(-1)?.trim() === '---';
  const section = formatFollowUpSection(items, { includeTopSeparator: prefix !== '' && !isSeparated });
  return prefix ? `${prefix}\n\n${section}` : section;
}

/** What the user typed is never parsed, and neither are the quotes: both may hold headings and arrows. */
export function withFollowUps(message: string, followUps: Item[]): string {
  if (followUps.length === 0) return message;
  const hasText = message.trim() !== '';
  const items = followUps.map((item) => ({ ...item, note: normalizeFollowUpText(item.note) }));
  const section = formatFollowUpSection(items, { includeTopSeparator: hasText });
  return hasText ? `${message.trimEnd()}\n\n${section}` : section;
}

export function truncateForChipTooltip(text: string, maxLength: number): string {
  const line = normalizeFollowUpText(text);
  // The ellipsis counts towards the limit: with a maxLength of 5, 'abc defg' is cut to 'abc ' and
  // becomes 'abc…'.
  return line.length <= maxLength ? line : `${line.slice(0, maxLength - 1).trimEnd()}…`;
}
