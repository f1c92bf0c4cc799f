/*
 * Runs a server process on a temporary folder of its own, against a fake model, and reads that
 * folder after each way of ending. The kill must leave something, which the next start on the same
 * home clears; the stop must leave nothing.
 */
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { seedConnection, startTestServer, type TestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, onTestFinished, test } from 'vitest';

test('leaves no temporary file of an agent behind, neither after a stop in mid-answer nor of a killed run', async () => {
  const home = makeTestHome();
  const env = { TMPDIR: join(home.path, 'tmp') };
  mkdirSync(env.TMPDIR);
  // The model stalls during its answer, so the kill and the stop both meet an agent at work.
  const model = await startFakeAnthropic(() => ({ text: 'word '.repeat(50), stallAfter: 2 }));
  await seedConnection(home, model.url);
  let server = await startTestServer(home, env);
  onTestFinished(async () => {
    await server.stop();
    await model.close();
    home.dispose();
  });
  const left = () => readdirSync(env.TMPDIR).filter((name) => name !== 'node-compile-cache');

  async function beginAnswer(running: TestServer, text: string) {
    const client = await running.connect();
    const [workspace] = (await client.invoke(C.workspaces.GET)) as { id: string }[];
    const { id } = (await client.invoke(C.sessions.CREATE, workspace!.id, { name: 'Named' })) as { id: string };
    await client.invoke(C.sessions.SEND_MESSAGE, id, text);
    // The model keeps the requests of both runs, so each call needs a text of its own to wait for.
    await expect.poll(() => model.requests.some(({ body }) => JSON.stringify(body).includes(text))).toBe(true);
    client.destroy();
  }

  await beginAnswer(server, 'Before the kill');
  await server.kill();
  const [ofKilledRun] = left();
  // Without a leftover here, the check after the restart would prove nothing.
  expect(ofKilledRun).toBeDefined();

  server = await startTestServer(home, env);
  await expect.poll(left).not.toContain(ofKilledRun);
  await beginAnswer(server, 'Before the stop');
  await server.stop();
  expect(left()).toEqual([]);
});
