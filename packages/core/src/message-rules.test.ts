import { expect, it } from 'vitest';
import type { Message } from './message.ts';
import {
  afterParentResult,
  afterRestart,
  afterToolResult,
  afterTurnEnd,
  purposeOfSent,
  type MessageChanges,
  type ToolOutput,
  type TurnOutcome,
} from './message-rules.ts';

const tool = (fields: MessageChanges = {}): Message =>
  Object.freeze({ id: 'm', role: 'tool', content: '', timestamp: 1, toolStatus: 'executing', ...fields });
const background = { toolStatus: 'backgrounded', isBackground: true, toolResult: 'started' } as const;
const CLOSED = { toolStatus: 'completed', toolResult: '' } as const;
const INTERRUPTED = { toolStatus: 'error', toolResult: 'Interrupted', isError: true } as const;

it.each<[string, MessageChanges, ToolOutput, MessageChanges]>([
  ['that only mentions an error', {}, { result: 'no Error: here' }, { toolStatus: 'completed', isError: false }],
  ['marked as failed', {}, { result: 'no', isError: true }, { toolStatus: 'error', isError: true }],
  [
    'that fails only in its text',
    {},
    { result: '\n error: no', isError: false },
    { toolStatus: 'error', isError: true },
  ],
  [
    'saved to a file',
    {},
    { result: 'Error: too long. Output has been saved to /x' },
    { toolStatus: 'completed', isError: false, errorCode: 'response_too_large' },
  ],
  ['of work that goes on', background, { result: 'ok' }, { toolStatus: 'backgrounded', isError: false }],
])('a result %s', (_name, before, output, expected) => {
  expect(afterToolResult(tool(before), output)).toEqual({ toolResult: output.result, ...expected });
});

it.each<[string, MessageChanges, MessageChanges | null]>([
  ['closes its open call', { parentToolUseId: 'p' }, CLOSED],
  ['leaves its failed call', { parentToolUseId: 'p', toolStatus: 'error' }, null],
  ['leaves its text', { parentToolUseId: 'p', role: 'assistant', toolStatus: undefined }, null],
  ["leaves another's call", { parentToolUseId: 'q' }, null],
])("a parent's result %s", (_name, before, expected) => {
  expect(afterParentResult(tool(before), 'p')).toEqual(expected);
});

it.each<[TurnOutcome, string, MessageChanges, MessageChanges | null]>([
  ['complete', 'an open call', {}, CLOSED],
  ['complete', 'a background task', { ...background, taskId: 't' }, null],
  ['complete', 'a background shell', { ...background, shellId: 's' }, { ...CLOSED, toolResult: 'started' }],
  ['interrupted', 'an open call', {}, INTERRUPTED],
  ['interrupted', 'background work that answered with no text', { ...background, toolResult: '' }, null],
  ['error', 'an open call', {}, { ...INTERRUPTED, toolResult: 'Error occurred' }],
  ['error', 'a finished call', { toolStatus: 'completed' }, null],
])('a turn that ends as %s, and %s', (outcome, _name, before, expected) => {
  expect(afterTurnEnd(tool(before), outcome)).toEqual(expected);
});

it('leaves nothing at work after a restart', () => {
  expect(afterRestart(tool())).toEqual(INTERRUPTED);
  expect(afterRestart(tool(background))).toEqual({ toolStatus: 'completed', toolResult: 'Background task orphaned' });
});

it.each<[string, string, Message['role'], string]>([
  ['an automation that failed', 'Tidy up', 'error', 'automation'],
  ['an automation that was answered', 'Tidy up', 'assistant', 'message'],
  ['the user, after a failure', 'What went wrong?', 'error', 'message'],
])('sent again, the words are those of %s', (_name, text, role, expected) => {
  const asked = tool({ role: 'user', content: 'Tidy up', toolStatus: undefined, purpose: 'automation' });
  expect(purposeOfSent(text, [asked, tool({ role })])).toBe(expected);
});
