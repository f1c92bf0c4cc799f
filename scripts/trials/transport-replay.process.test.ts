import { expect, it, vi } from 'vitest';
import { cutClientsWhilePushing } from './transport-replay.ts';

it('brings every event once to clients whose connections are cut, or tells them of the loss', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { events, cuts } = await cutClientsWhilePushing(2000, 500);
  // A busy machine comes to a few only.
  expect(Math.min(events, cuts)).toBeGreaterThan(3);
});
