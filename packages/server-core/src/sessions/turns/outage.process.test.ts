import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { Session, SessionEvent } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, onTestFinished, test, vi } from 'vitest';

const C = RPC_CHANNELS.sessions;
const LONG = `Explain this log\n${'line of a log\n'.repeat(500)}END OF LOG`;

test.each([
  ['anthropic', startFakeAnthropic],
  ['openai', startFakeOpenAi],
] as const)(
  'a message that is sent again and again, or stopped, stands once before the model: %s',
  async (protocol, startModel) => {
    const home = makeTestHome();
    let state: 'down' | 'slow' | 'up' = 'down';
    const model = await startModel(() => {
      if (state === 'slow') return { text: 'Late', delay: 60_000 };
      return state === 'down' ? { status: 400, errorMessage: 'out of order' } : { text: 'It is a log.' };
    });
    await seedConnection(home, model.url, protocol);
    const server = await startTestServer(home);
    const first = await server.connect();
    const [{ id: workspaceId }] = (await first.invoke(RPC_CHANNELS.workspaces.GET)) as [{ id: string }];
    first.destroy();
    const client = await server.connect(workspaceId);
    onTestFinished(async () => {
      client.destroy();
      await server.stop();
      await model.close();
      home.dispose();
    });
    let ends = 0;
    client.on(C.EVENT, (event) => {
      if ((event as SessionEvent).type === 'complete') ends++;
    });
    const ended = (times: number) => vi.waitFor(() => expect(ends).toBe(times));
    const { id } = (await client.invoke(C.CREATE, workspaceId, { name: 'Named' })) as Session;
    for (const press of [1, 2, 3]) {
      await client.invoke(C.SEND_MESSAGE, id, LONG);
      await ended(press);
    }
    state = 'slow';
    for (const press of [4, 5]) {
      const asked = model.requests.length;
      await client.invoke(C.SEND_MESSAGE, id, LONG);
      await vi.waitFor(() => expect(model.requests.length).toBeGreaterThan(asked));
      await client.invoke(C.CANCEL, id, false);
      await ended(press);
    }
    state = 'up';
    await client.invoke(C.SEND_MESSAGE, id, LONG);
    await ended(6);
    const copies = model.requests.map(({ body }) => JSON.stringify(body).split('END OF LOG').length - 1);
    expect(copies.at(-1)).toBe(1);
    const { messages } = (await client.invoke(C.GET_MESSAGES, id)) as Session;
    expect(messages.at(-1)?.content).toBe('It is a log.');
  },
);
