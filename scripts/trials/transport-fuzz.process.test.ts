/*
 * Fuzzes the server with 1500 messages from seed 7, which at twelve each makes 125 connections.
 */
import { expect, it } from 'vitest';
import { fuzzServer } from './transport-fuzz.ts';

it('survives random and damaged messages without anybody else noticing', async () => {
  const { connections, slowestAnswerMs } = await fuzzServer(1500, 7);
  expect(connections).toBeGreaterThan(100);
  expect(slowestAnswerMs).toBeLessThan(2000);
});
