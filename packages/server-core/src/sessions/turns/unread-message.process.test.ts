import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { Session, SessionEvent } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, onTestFinished, test, vi } from 'vitest';

const C = RPC_CHANNELS.sessions;

test.each([
  ['anthropic', 'Bash', startFakeAnthropic],
  ['openai', 'bash', startFakeOpenAi],
] as const)('a message that came before a long call is not lost with it: %s', async (protocol, shell, startModel) => {
  const home = makeTestHome();
  const file = (name: string) => join(home.path, name);
  const model = await startModel(({ body }) => {
    const said = JSON.stringify(body.messages);
    const [, name] = /Work on (\w+)/.exec(said) ?? [];
    if (!name || said.includes('Cranes')) return { text: `Cranes: ${said.split('Cranes').length - 1}` };
    return { tools: [{ name: shell, input: { command: `touch ${file(name)}; sleep 90` } }] };
  });
  await seedConnection(home, model.url, protocol);
  let server = await startTestServer(home);
  let client = await server.connect();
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
    client.on(C.EVENT, (event) => events.push(event as SessionEvent));
  };
  const heard = <Type extends SessionEvent['type']>(id: string, type: Type) =>
    vi.waitFor(() => {
      const event = events.find((one) => one.sessionId === id && one.type === type);
      expect(event).toBeDefined();
      return event as Extract<SessionEvent, { type: Type }>;
    });
  const beginCall = async (name: string) => {
    const options = { name: 'Named', permissionMode: 'ask' };
    const { id } = (await client.invoke(C.CREATE, workspaceId, options)) as Session;
    await client.invoke(C.SEND_MESSAGE, id, `Work on ${name}`);
    const { request } = await heard(id, 'permission_request');
    await client.invoke(C.SEND_MESSAGE, id, 'Cranes');
    await client.invoke(C.RESPOND_TO_PERMISSION, id, request.requestId, true, false);
    await vi.waitFor(() => expect(existsSync(file(name))).toBe(true));
    return id;
  };

  await connect();
  const stopped = await beginCall('one');
  await client.invoke(C.CANCEL, stopped, false);
  expect((await heard(stopped, 'interrupted')).queuedMessages).toEqual(['Cranes']);

  const killed = await beginCall('two');
  await server.kill();
  server = await startTestServer(home);
  await connect();
  const read = async () => ((await client.invoke(C.GET_MESSAGES, killed)) as Session).messages;
  await vi.waitFor(async () => expect((await read()).at(-1)?.content).toBe('Cranes: 1'));
});
