/*
 * Sends an error to a local HTTP server in place of the real receiver and examines the raw body,
 * so the whole way from `capture` through the lazily loaded sender is covered.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { text } from 'node:stream/consumers';
import { expect, it, onTestFinished } from 'vitest';
import { ErrorReports } from './error-reports.ts';

it('sends type, frames and version once, and nothing of the message or the home folder', async () => {
  const bodies: string[] = [];
  const server = createServer(async (request, response) => {
    bodies.push(await text(request));
    response.end();
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const reports = new ErrorReports(`http://key@127.0.0.1:${(server.address() as AddressInfo).port}/1`);
  // The second line of the message has the shape of a stack frame. The pattern alone would let it
  // through; it must be dropped because it is part of the message.
  const error = new TypeError('my private prompt\n    at private (/diary.txt:1:1)');
  error.stack = `TypeError: ${error.message}\n    at save (${homedir()}/velto/save.ts:12:3)`;
  await reports.capture(error, { errorSource: 'chat-queue', sessionId: 's1' });
  await reports.capture(error, { errorSource: 'chat-queue' });

  // The second report differs only in its tags, which do not count when repeats are recognised.
  expect(bodies).toHaveLength(1);
  expect(bodies[0]).not.toMatch(/private|diary/);
  // An envelope is a header line, an item header line and then the event, hence index 2.
  expect(JSON.parse(bodies[0]!.split('\n')[2]!)).toMatchObject({
    release: expect.stringMatching(/^\d/),
    user: { id: expect.stringMatching(/^[\da-f]{16}$/) },
    tags: { errorSource: 'chat-queue', sessionId: 's1' },
    exception: {
      values: [{ type: 'TypeError', stacktrace: { frames: [{ filename: '~/velto/save.ts', lineno: 12 }] } }],
    },
  });
});
