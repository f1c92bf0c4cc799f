/*
 * Checks how messages held by a window are brought together with a stored history: an answer that
 * both have in part becomes one message, and a failed message is recognised by its id.
 */
import type { Message } from '@velto/core/index';
import { expect, test } from 'vitest';
import { sendFailureId } from '../../event-processor/helpers.ts';
import { findUnsentMessages, mergeLiveMessages } from './merge-messages.ts';

const message = (id: string, content: string, fields: Partial<Message> = {}): Message => ({
  id,
  role: 'assistant',
  content,
  timestamp: 0,
  ...fields,
});
const streamed = (id: string, content: string) => message(id, content, { isStreaming: true, turnId: 'turn' });

// The two texts are laid over each other where they overlap, so "three" in the second case appears
// once. The joined message keeps the window's id, "heard".
test.each([
  ['what it holds already', 'One two three', 'two three', 'One two three'],
  ['what came after it, too', 'One two three', 'three four', 'One two three four'],
  ['only later text', 'One two ', 'three', 'One two three'],
])('an answer in the history is joined with %s', (_, stored, heard, whole) => {
  const history = [message('question', 'Count', { role: 'user' }), streamed('stored', stored)];
  const merged = mergeLiveMessages([streamed('heard', heard)], history);
  expect(merged.map(({ id, content }) => [id, content])).toEqual([
    ['question', 'Count'],
    ['heard', whole],
  ]);
});

test('takes the one of two equal messages for unsent that the history lacks', () => {
  // A failed message is a pair, the user's text and the error whose id is made from it. Both texts
  // are equal here, so comparing content would also find "first" in the history.
  const failed = (id: string) => [
    message(id, 'Go on', { role: 'user' }),
    message(sendFailureId(id), '', { role: 'error' }),
  ];
  const stored = [message('second', 'Go on', { role: 'user' })];
  expect(findUnsentMessages([...failed('first'), ...failed('second')], stored)).toEqual(failed('first'));
});
