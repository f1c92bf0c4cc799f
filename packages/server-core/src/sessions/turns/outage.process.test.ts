/*
 * Sends the same long message eight times to a server whose model is scripted, and ends the first
 * seven answers by an error, a broken stream, a stop or a restart. Every request the model
 * received must then hold the message once, however many tries the session has stored.
 */
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { Session } from '@velto/shared/protocol/sessions';
import type { ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import { expect, test, vi } from 'vitest';
import { startServerWithAgents } from './agents-fixture.ts';

const C = RPC_CHANNELS.sessions;
/**
 * The marker stands once, at the very end, so counting it counts whole copies of the message.
 */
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

test.each(['anthropic', 'openai'] as const)(
  'a message that is sent again and again, whatever stopped its answer, stands once before the model: %s',
  async (protocol) => {
    // The callback below reads this at each call, so a press can change the script while the
    // server stays.
    let answer: ScriptedTurn = DOWN;
    const { model, events, workspaceId, call, heard, restart } = await startServerWithAgents(protocol, () => answer);
    const { id } = await call<Session>(C.CREATE, workspaceId, { name: 'Named' });
    for (const press of PRESSES) {
      answer = press.answer;
      events.length = 0;
      const asked = model.requests.length;
      await call(C.SEND_MESSAGE, id, LONG);
      // A stop or restart has to meet a request that has reached the model; before that there
      // would be no answer to cut off.
      if (press.by) await vi.waitFor(() => expect(model.requests.length).toBeGreaterThan(asked));
      if (press.answer.stallAfter) await heard(id, 'text_delta');
      if (press.by === 'stop') await call(C.CANCEL, id, false);
      if (press.by === 'restart') await restart('stop');
      else await heard(id, 'complete');
    }
    // Splitting gives one piece more than there are markers: two copies make three pieces and
    // count as 2, a lost message counts as 0.
    const copies = model.requests.map(({ body }) => JSON.stringify(body).split('END OF LOG').length - 1);
    expect(copies).toEqual(copies.map(() => 1));
    const { messages } = await call<Session>(C.GET_MESSAGES, id);
    expect(messages.at(-1)?.content).toBe('It is a log.');
  },
);
