/*
 * Runs error texts through `setbackOf` and checks which kind of setback each one yields. The table
 * has no noted setback, so the wording decides; the last test adds one, which then wins over the
 * text.
 */
import { failedWith, refusedWith } from '@velto/core/refusal';
import { expect, it } from 'vitest';
import { setbackOf } from './call-outcome.ts';

/**
 * The mode lines come after another sentence, so the pattern has to find them at the start of a
 * later line.
 */
const BY_MODE = 'It writes.\n\nEffective mode: Explore\nLast mode change: user at noon';

it.each([
  ['PreToolUse:Bash hook error: User denied permission', 'denied'],
  [refusedWith('Permission denied by user.'), 'denied'],
  [refusedWith(BY_MODE), 'blocked'],
  [`PreToolUse:Write hook error: [ERROR] ${BY_MODE}`, 'blocked'],
  ['PreToolUse:Write hook error: [ERROR] Not valid JSON', 'refused'],
  ['Interrupted', 'interrupted'],
  // What ran can't pass for what did not.
  [`Exit code 1\n${BY_MODE}`, 'failed'],
  ['Exit code 1\nUser denied permission', 'failed'],
  [failedWith(refusedWith('Permission denied by user.')), 'failed'],
  [failedWith('<tool_use_error>PreToolUse:x hook error: User denied permission</tool_use_error>'), 'failed'],
])('tells why a call came to nothing: %j', (error, setback) => {
  expect(setbackOf({ status: 'error', error })).toBe(setback);
});

it('goes by what the gate has noted, whatever the model was told', () => {
  expect(setbackOf({ status: 'error', error: 'Worded anew', setback: 'denied' })).toBe('denied');
});
