/*
 * Runs the server as a process of its own, each time in a fresh home, to check what shows only
 * from outside: file modes, lock files, the reaction to signals and the origin check of the
 * handshake. Cleanup is registered with onTestFinished, so that it also runs when a later
 * expectation fails.
 */
import { once } from 'node:events';
import { chmodSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { Session } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, it, onTestFinished, vi } from 'vitest';
import { WebSocket } from 'ws';

// Windows has no such file modes, and process.kill ends a process there without letting it handle
// the signal.
it.skipIf(process.platform === 'win32')(
  'keeps its folder from other users, and finishes its shutdown when the signal comes twice',
  async () => {
    const home = makeTestHome();
    const credentials = join(home.path, '.velto', 'credentials.enc');
    mkdirSync(dirname(credentials), { recursive: true });
    writeFileSync(credentials, '');
    // Folder and file exist beforehand with wide modes, so the start has to narrow them and not
    // merely create them well. chmod is used because the umask doesn't alter its result.
    for (const path of [home.configDir, credentials]) chmodSync(path, 0o755);
    const server = await startTestServer(home);
    // The mask drops the file type bits, which mode holds too.
    expect([home.configDir, credentials].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600]);
    // A client makes the shutdown last.
    const client = await server.connect();
    onTestFinished(async () => {
      client.destroy();
      await server.kill();
      home.dispose();
    });
    const locks = () => readdirSync(home.configDir).filter((name) => name.endsWith('.lock'));
    expect(locks()).toHaveLength(1);

    process.kill(server.pid, 'SIGTERM');
    // Makes sure that the first signal has been taken up, so that stop comes in the middle of the
    // shutdown.
    await vi.waitFor(() => expect(server.output()).toContain('Shutting down'));
    await server.stop();
    // A process killed halfway would have left its lock behind.
    expect(locks()).toEqual([]);
  },
);

it.skipIf(process.platform === 'win32')(
  'an answer that Ctrl+C cuts off is no failure, though the agent hears it too, and what it had not read still waits',
  async () => {
    const home = makeTestHome();
    // The text has 20,000 characters and goes out in small pieces, so that the answer is still
    // under way when the signals come.
    const model = await startFakeAnthropic(() => ({ text: 'word '.repeat(4000), pieceSize: 5, pace: 20 }));
    await seedConnection(home, model.url);
    const server = await startTestServer(home);
    const client = await server.connect();
    onTestFinished(async () => {
      client.destroy();
      await server.kill();
      await model.close();
      home.dispose();
    });
    const [workspace] = (await client.invoke(C.workspaces.GET)) as { id: string; rootPath: string }[];
    const { id } = (await client.invoke(C.sessions.CREATE, workspace!.id, { name: 'Named' })) as { id: string };
    await client.invoke(C.sessions.SEND_MESSAGE, id, 'Hello');
    // The second message is the answer, which has begun but not ended. What is sent from here on
    // has to wait in the queue.
    await vi.waitFor(
      async () => expect(((await client.invoke(C.sessions.GET_MESSAGES, id)) as Session).messages).toHaveLength(2),
      { timeout: 60_000 },
    );
    await client.invoke(C.sessions.SEND_MESSAGE, id, 'And then?');
    // The entries of this folder are named by process ids, which the signals below need as
    // numbers.
    const agents = () => readdirSync(join(home.configDir, '.server.agents')).map(Number);
    await vi.waitFor(() => expect(agents()).toHaveLength(1));
    // A terminal sends Ctrl+C to the whole foreground group, so the agent gets the signal as well
    // as the server.
    for (const pid of [server.pid, ...agents()]) process.kill(pid, 'SIGINT');
    await server.stop();
    const file = join(workspace!.rootPath, 'sessions', id, 'session.jsonl');
    const [header, ...messages] = readFileSync(file, 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line));
    // toMatchObject also compares the length of an array, so an added error message would fail
    // this.
    expect(messages).toMatchObject([{ type: 'user' }, { type: 'assistant' }, { type: 'user', isQueued: true }]);
    // By which the next start tells that it was cut off.
    expect(header.isTurnRunning).toBe(true);
  },
);

it("takes its token from the application's pages, and from no other", async () => {
  const home = makeTestHome();
  const server = await startTestServer(home);
  onTestFinished(async () => {
    await server.kill();
    home.dispose();
  });
  // The token is the right one in both calls, so only the origin can make the answers differ.
  const answerTo = async (origin: string) => {
    const socket = new WebSocket(server.url, { origin });
    await once(socket, 'open');
    socket.send(JSON.stringify({ id: 'h', type: 'handshake', protocolVersion: '1.0', token: server.token }));
    const [answer] = await once(socket, 'message');
    socket.terminate();
    return JSON.parse(String(answer)).type;
  };
  expect(await answerTo('http://velto.localhost:2000')).toBe('handshake_ack');
  expect(await answerTo('https://shop.example')).toBe('error');
});
