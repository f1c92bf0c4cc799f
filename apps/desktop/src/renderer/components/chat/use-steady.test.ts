/*
 * Pins down which session changes the two comparisons treat as no change. Each row lays a few
 * changed fields over one base session and gives the expected answer.
 */
import type { Message } from '@velto/core/index';
import { expect, test } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import { hasOnlyStreamed, isSameForInput } from './use-steady.ts';

const reply: Message = { id: 'a', role: 'assistant', content: 'It', timestamp: 0, isStreaming: true };
const before = { id: 'chat', isProcessing: true, messages: [reply] } as Session;

// When the text ends, the message is a new object that no longer streams, so it counts as a
// change. `model` is absent from `before` and is still noticed, because the fields of both
// sessions are compared.
test.each<[string, Partial<Session>, boolean]>([
  ['a further word', { messages: [{ ...reply, content: 'It is' }] }, true],
  ['the end of the text', { messages: [{ ...reply, isStreaming: false }] }, false],
  ['a further message', { messages: [reply, { ...reply, id: 'b' }] }, false],
  ['a field that was not there', { model: 'other' }, false],
])('%s', (_name, changes, expected) => {
  expect(hasOnlyStreamed(before, { ...before, ...changes })).toBe(expected);
});

// A further assistant reply leaves the list of tool calls empty on both sides, while a `tool`
// message makes it one longer.
test.each<[string, Partial<Session>, boolean]>([
  ['a further reply', { messages: [reply, { ...reply, id: 'b' }], lastMessageAt: 1 }, true],
  ['a call', { messages: [reply, { ...reply, id: 'b', role: 'tool' }] }, false],
  ['the end of the turn', { isProcessing: false }, false],
  ['an emptied chat', { messages: [] }, false],
])('for the input, %s', (_name, changes, expected) => {
  expect(isSameForInput(before, { ...before, ...changes })).toBe(expected);
});
