/*
 * Checks isWordlessCommand with bare commands, a command with an argument, one followed by a
 * question, longer words, a path and a mid-sentence mention.
 */
import { expect, it } from 'vitest';
import { isWordlessCommand } from './wordless-command.ts';

it.each([
  ['/compact', true],
  [' /clear\n', true],
  ['/model haiku', true],
  ['/clear What now?', false],
  ['/compactor', false],
  ['/review this', false],
  ['/model/ledger.ts is wrong', false],
  ['Explain /clear', false],
])('whether notes must wait behind %j: %s', (message, expected) => {
  expect(isWordlessCommand(message)).toBe(expected);
});
