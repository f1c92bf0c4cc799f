/*
 * Four turns are the fewest possible: the middle is then turn 2, whose question the second branch
 * needs.
 */
import { it } from 'vitest';
import { branchInTheMiddle } from './session-branches.ts';

it.each(['anthropic', 'openai'] as const)(
  'gives the agent of a branch or a copy exactly the history that it shows (%s)',
  async (protocol) => void (await branchInTheMiddle(protocol, 4)),
);
