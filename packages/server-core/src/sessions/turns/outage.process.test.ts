import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { Session, SessionEvent } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import type { ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, onTestFinished, test, vi } from 'vitest';

const C = RPC_CHANNELS.sessions;
const LONG = `Explain this log\n${'line of a log\n'.repeat(500)}END OF LOG`;
const HALF = 'This is a log of some server, '.repeat(9);
const DOWN = { status: 400, errorMessage: 'out of order' };

interface Press {
  answer: ScriptedTurn;
  /** What ends it where the answer doesn't. */
  by?: 'stop' | 'restart';
}

const PRESSES: Press[] = [
  { answer: DOWN },
  { answer: DOWN },
  { answer: { text: HALF, cutAfter: 4 } },
  { answer: { text: 'Late', delay: 60_000 }, by: 'stop' },
  { answer: { text: HALF, stallAfter: 4 }, by: 'stop' },
  { answer: { text: HALF, stallAfter: 4 }, by: 'restart' },
  { answer: DOWN },
  { answer: { text: 'It is a log.' } },
];

test.each([
  ['anthropic', startFakeAnthropic],
  ['openai', startFakeOpenAi],
] as const)(
  'a message that is sent again and again, whatever stopped its answer, stands once before the model: %s',
  async (protocol, startModel) => {
    const home = makeTestHome();
    let answer: ScriptedTurn = DOWN;
    const model = await startModel(() => answer);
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
    let events: SessionEvent[] = [];
    const connect = async () => {
      client.destroy();
      client = await server.connect(workspaceId);
      client.on(C.EVENT, (event) => events.push(event as SessionEvent));
    };
    const heard = (type: SessionEvent['type']) =>
      vi.waitFor(() => expect(events.map((event) => event.type)).toContain(type));
    await connect();
    const { id } = (await client.invoke(C.CREATE, workspaceId, { name: 'Named' })) as Session;
    for (const press of PRESSES) {
      answer = press.answer;
      events = [];
      const asked = model.requests.length;
      await client.invoke(C.SEND_MESSAGE, id, LONG);
      if (press.by) await vi.waitFor(() => expect(model.requests.length).toBeGreaterThan(asked));
      if (press.answer.stallAfter) await heard('text_delta');
      if (press.by === 'stop') await client.invoke(C.CANCEL, id, false);
      if (press.by !== 'restart') {
        await heard('complete');
        continue;
      }
      await server.stop();
      server = await startTestServer(home);
      await connect();
    }
    const copies = model.requests.map(({ body }) => JSON.stringify(body).split('END OF LOG').length - 1);
    expect(copies).toEqual(copies.map(() => 1));
    const { messages } = (await client.invoke(C.GET_MESSAGES, id)) as Session;
    expect(messages.at(-1)?.content).toBe('It is a log.');
  },
);
