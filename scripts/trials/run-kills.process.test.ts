/*
 * A short form of the trial, which fails mainly by throwing.
 */
import { expect, it } from 'vitest';
import { killRuns } from './run-kills.ts';

it('goes on with a flow and a task after kills, without doing finished work again', async () => {
  expect(await killRuns(3, 14)).toBeGreaterThan(0);
});
