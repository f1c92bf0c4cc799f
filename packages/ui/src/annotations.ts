/*
 * Makes annotations on a message's visible text, finds them again and keeps the state of their
 * follow-up notes. An annotation holds both a position and a quote: the position is tried first,
 * the quote finds the passage after the text has changed. The follow-up lives in `meta`, which is
 * untyped, so it is read through `asRecord`.
 */
import type { AnnotationV1, TextQuoteSelector } from '@velto/core/index';

/** Enough of its surroundings to tell a passage from its twins. */
const CONTEXT_LENGTH = 32;

export interface Passage {
  start: number;
  end: number;
}

export const asRecord = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};

export const normalizeFollowUpText = (text: string): string => text.replaceAll(/\s+/g, ' ').trim();

const followUpOf = ({ meta }: Pick<AnnotationV1, 'meta'>) => asRecord(meta?.followUp);
const quoteOf = ({ target }: AnnotationV1) => target.selectors.find((selector) => selector.type === 'text-quote');
const positionOf = ({ target }: AnnotationV1) => target.selectors.find((selector) => selector.type === 'text-position');

/**
 * The follow-up's text wins over a note in the body even when it is empty, so a note that was
 * cleared doesn't bring the older one back.
 */
export function getAnnotationNoteText(annotation: AnnotationV1): string {
  const text = followUpOf(annotation).text ?? annotation.body?.find(({ type }) => type === 'note')?.text;
  return typeof text === 'string' ? text.trim() : '';
}

/**
 * Both the time and the text must fit: a note that differs from `lastSentText` counts as unsent.
 */
export function isAnnotationFollowUpSent(annotation: AnnotationV1): boolean {
  const { lastSentAt, lastSentText } = followUpOf(annotation);
  return typeof lastSentAt === 'number' && lastSentText === getAnnotationNoteText(annotation);
}

export function extractAnnotationSelectedText(annotation: AnnotationV1, messageText = ''): string {
  const position = positionOf(annotation);
  return quoteOf(annotation)?.exact ?? (position ? messageText.slice(position.start, position.end) : '');
}

/** An edited note is no longer the one that was sent, so it waits again. */
export function metaWithNote(annotation: Pick<AnnotationV1, 'meta'>, note: string): Record<string, unknown> {
  const { lastSentAt: _at, lastSentText: _text, ...followUp } = followUpOf(annotation);
  return { ...annotation.meta, followUp: { ...followUp, text: note.trim() } };
}

/**
 * `note` has to be trimmed already, because `isAnnotationFollowUpSent` compares it with the
 * trimmed text.
 */
export const metaAsSent = (annotation: Pick<AnnotationV1, 'meta'>, note: string, sentAt: number) => ({
  ...annotation.meta,
  followUp: { ...followUpOf(annotation), text: note, lastSentAt: sentAt, lastSentText: note },
});

/** `text` is what the reader sees of the message, without its markup. */
export function createAnnotation(
  source: AnnotationV1['target']['source'],
  text: string,
  { start, end }: Passage,
): AnnotationV1 {
  // With `start` at 10 the prefix is the first 10 characters; without `Math.max` the slice would
  // begin at -22, which counts from the end.
  const quote: TextQuoteSelector = {
    type: 'text-quote',
    exact: text.slice(start, end),
    prefix: text.slice(Math.max(0, start - CONTEXT_LENGTH), start),
    suffix: text.slice(end, end + CONTEXT_LENGTH),
  };
  return {
    id: crypto.randomUUID(),
    schemaVersion: 1,
    createdAt: Date.now(),
    intent: 'highlight',
    body: [{ type: 'highlight' }],
    target: { source, selectors: [{ type: 'text-position', start, end }, quote] },
  };
}

/** Where an annotation stands in the visible text: at its position, or where its quote has moved to. */
export function locateAnnotation(annotation: AnnotationV1, text: string): Passage | undefined {
  const [position, quote] = [positionOf(annotation), quoteOf(annotation)];
  // Without a quote there is nothing to compare, so the position only has to lie within the text.
  if (position && (!quote || text.slice(position.start, position.end) === quote.exact)) {
    return position.end <= text.length ? { start: position.start, end: position.end } : undefined;
  }
  if (!quote?.exact) return undefined;
  const { exact, prefix = '', suffix = '' } = quote;
  const inContext = text.indexOf(prefix + exact + suffix);
  // A match in context begins with the prefix: found at 10 with a prefix of 2 characters, the
  // passage starts at 12. If the surroundings have changed, the first occurrence of the quote is
  // taken.
  const start = inContext < 0 ? text.indexOf(exact) : inContext + prefix.length;
  return start < 0 ? undefined : { start, end: start + exact.length };
}
