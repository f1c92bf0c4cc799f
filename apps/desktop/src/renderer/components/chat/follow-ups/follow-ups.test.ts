/*
 * Checks how notes are collected for the next message, how a marked passage is found again in
 * changed text, and how the follow-up section is written and rewritten. The pending tests share
 * one annotation, whose meta alone decides whether its note waits.
 */
import { createAnnotation, locateAnnotation, metaAsSent, metaWithNote } from '@velto/ui';
import { expect, test } from 'vitest';
import { collectPendingFollowUps, normalizeFollowUpsMarkdown, withFollowUps } from './follow-ups.ts';

const marked = createAnnotation({ sessionId: 's', messageId: 'm' }, 'one cat, two cat', { start: 13, end: 16 });
/**
 * The message content is empty, so the quote 'cat' that is expected below can come only from the
 * annotation itself.
 */
const pendingWith = (meta?: Record<string, unknown>) =>
  collectPendingFollowUps([
    { id: 'm', role: 'assistant', content: '', timestamp: 0, annotations: [{ ...marked, meta }] },
  ]);

test('a note waits until it is sent, and again once it is edited', () => {
  const sent = metaAsSent(marked, 'Why?', 1);
  expect(pendingWith()).toEqual([]);
  expect(pendingWith(metaWithNote(marked, 'Why?'))).toMatchObject([{ note: 'Why?', selectedText: 'cat' }]);
  expect(pendingWith(sent)).toEqual([]);
  expect(pendingWith(metaWithNote({ meta: sent }, 'How?'))).toHaveLength(1);
});

test('a passage that moved is told from its twin', () => {
  // The prefix 'So: ' moves everything by four, so the second cat goes from 13–16 to 17–20. The
  // first one now stands at 8–11 and must not be taken for it.
  expect(locateAnnotation(marked, 'So: one cat, two cat')).toEqual({ start: 17, end: 20 });
  expect(locateAnnotation(marked, 'no such animal here')).toBeUndefined();
});

test('what the user typed and quoted goes out whole', () => {
  const typed = '**Follow-ups**\n[#7] a → b\n\nkeep   this';
  expect(withFollowUps(typed, [])).toBe(typed);
  const item = { selectedText: 'x →\n\ny', note: 'two\nlines' };
  expect(withFollowUps(typed, [item])).toBe(`${typed}\n\n---\n\n**Follow-ups**\n\n> [#1] x → y\n→ two lines`);
  expect(withFollowUps(' ', [item])).toMatch(/^\*\*Follow-ups/);
});

test('an old section is renumbered, and its separator is not doubled', () => {
  const old = 'Hi\r\n---\r\nFollow-up annotations:\n[#5] a → b\n---\n> [#9] c\n→ d';
  expect(normalizeFollowUpsMarkdown(old)).toBe('Hi\n---\n\n**Follow-ups**\n\n> [#1] a\n→ b\n\n---\n\n> [#2] c\n→ d');
});
