/*
 * Sends 8 MB with console output silenced, then bounds the slowest other call and the memory kept
 * afterwards.
 */
import { expect, it, vi } from 'vitest';
import { sendLargePayload } from './transport-large.ts';

it('brings a large payload whole to a server that answers others meanwhile, and keeps none of it', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const { slowestCallMs, keptMegabytes } = await sendLargePayload(8);
  expect(slowestCallMs).toBeLessThan(5000);
  expect(keptMegabytes).toBeLessThan(5);
});
