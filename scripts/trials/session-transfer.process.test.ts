/*
 * Runs the transfer trial with 400 messages and a 4 MB file, with `console.log` and `console.warn`
 * silenced and restored afterwards.
 */
import { afterEach, it, vi } from 'vitest';
import { sendChat } from './session-transfer.ts';

afterEach(() => void vi.restoreAllMocks());

it('sends a chat in chunks to another server, where it shows the same and goes on; a broken line leaves nothing', async () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  await sendChat({ messages: 400, fileBytes: 4_000_000, bytesPerSecond: 40_000_000 });
});
