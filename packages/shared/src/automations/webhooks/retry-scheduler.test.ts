/*
 * Runs one `tick` against a real local HTTP server that records the paths it is asked for. The
 * three queue lines are appended straight to the file, so reading, choosing and sending are tested
 * together.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { appendJsonLineSync } from '../../utils/disk/json-lines.ts';
import { logPlaceOf } from '../../workspaces/git-ignore.ts';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it, onTestFinished } from 'vitest';
import { RetryScheduler } from './retry-scheduler.ts';

it('sends what is due, also what a clock that was ahead has put off for hours', async () => {
  const root = freshConfigFolder();
  const asked: string[] = [];
  const server = createServer((request, response) => response.end(void asked.push(request.url!)));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  // Minutes from now. At attempt 0 an entry may wait 5 minutes plus 1 of slack: 4 lies within
  // these 6 and stays, 180 lies beyond them and is sent.
  const minutes = { due: -1, waiting: 4, ahead: 180 };
  for (const [id, wait] of Object.entries(minutes)) {
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/${id}`;
    const entry = { id, matcherId: 'a', action: { type: 'webhook', url }, deferredAttempt: 0 };
    appendJsonLineSync(logPlaceOf(root, 'automations-retry-queue.jsonl'), {
      ...entry,
      nextRetryAt: Date.now() + wait * 60_000,
    });
  }
  await new RetryScheduler(root).tick();
  // The order is fixed, since due entries are sent one after the other as they stand in the file.
  expect(asked).toEqual(['/due', '/ahead']);
});
