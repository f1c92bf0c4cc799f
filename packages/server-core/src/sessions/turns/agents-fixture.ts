/*
 * Starts a scripted model and a server on a fresh home, and gives a test the means to call that
 * server and wait for session events. Each window that `connect` opens adds to the same `events`,
 * so what was heard before a restart can still be found after it. `server` and `client` are
 * replaced along the way; the returned functions and the clean-up look them up when they run, and
 * so reach the current ones.
 */
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { SessionEvent } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import type { Responder } from '@velto/test-kit/models/scripted-turn';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { onTestFinished, vi } from 'vitest';

type EventOf<Type extends SessionEvent['type']> = Extract<SessionEvent, { type: Type }>;

/** A server whose agents are real, for one test: their model answers as it is told, and a window hears all. */
export async function startServerWithAgents(protocol: 'anthropic' | 'openai', answer: Responder) {
  const home = makeTestHome();
  const model = await (protocol === 'openai' ? startFakeOpenAi(answer) : startFakeAnthropic(answer));
  await seedConnection(home, model.url, protocol);
  let server = await startTestServer(home);
  let client = await server.connect();
  // Registered before the first call to the server, so that a failure from here on still ends
  // everything. The home goes last, after the server that runs on it.
  onTestFinished(async () => {
    client.destroy();
    await server.stop();
    await model.close();
    home.dispose();
  });
  const [{ id: workspaceId }] = (await client.invoke(RPC_CHANNELS.workspaces.GET)) as [{ id: string }];
  const events: SessionEvent[] = [];
  const connect = async () => {
    client.destroy();
    client = await server.connect(workspaceId);
    client.on(RPC_CHANNELS.sessions.EVENT, (event) => events.push(event as SessionEvent));
  };
  await connect();
  return {
    home,
    model,
    workspaceId,
    events,
    call: <T>(channel: string, ...args: unknown[]) => client.invoke(channel, ...args) as Promise<T>,
    heard: <Type extends SessionEvent['type']>(id: string, type: Type) =>
      vi.waitFor(() => {
        // Takes the earliest match, and nothing is removed from `events`: a second wait for the
        // same type and session returns the first event again.
        const event = events.find((one): one is EventOf<Type> => one.type === type && one.sessionId === id);
        if (!event) throw new Error(`The window has not heard "${type}"`);
        return event;
      }),
    /** "kill" ends the server as a crash would. */
    async restart(how: 'stop' | 'kill') {
      await server[how]();
      server = await startTestServer(home);
      await connect();
    },
  };
}
