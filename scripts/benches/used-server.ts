/*
 * Measures what a server and its agents use at rest after a number of chats, and how soon the
 * first text of an answer comes in chats of different lengths. A fake model answers, so the
 * waiting is that of the programs around it. Chats on the server and the SDK on its own are driven
 * through the same kind of talk function, so one loop can time them all. The rest is measured
 * first, before the long chats are spoken to.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { SessionEvent } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { seedUsedHome } from '@velto/test-kit/used-home';
import { median } from '../lib/measuring/median.ts';
import { megabytesOf, processorMsOf } from '../lib/measuring/process-family.ts';
import { speakAlone, type Speaker } from '../lib/measuring/speak-alone.ts';

const CHATS = 20;
/**
 * The lengths seed the long chats and name them in the report, so both must keep this order.
 */
const LENGTHS = [400, 10_000];
const TURNS = 7;
/** Programs tidy up their memory when they have just come to rest. */
const SETTLE_MS = 30_000;
const REST_MS = 10_000;
/** By then the last turn is on the disk, as it is when a person has read the answer. */
const PAUSE_MS = 800;

/** What a server costs after a morning's work in a used home, and what a long chat adds to a message. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  const model = await startFakeAnthropic(() => ({ text: 'An answer.' }));
  await seedConnection(home, model.url);
  const { workspaceId, chatIds, longChatIds } = seedUsedHome(home, { longChats: LENGTHS });
  const server = await startTestServer(home);
  const client = await server.connect(workspaceId);
  const alone = speakAlone(home, model.url);
  try {
    // One chat after another; the text is ignored, since this only brings the server into its used
    // state.
    for (const id of chatIds.slice(0, CHATS)) await speakThrough(client, id)('Hello', () => {});
    const lines = [await measureRest(server.pid)];
    const chats = [chatIds[0]!, ...longChatIds].map((id) => speakThrough(client, id));
    // The SDK alone comes first in the list, so its time splits off as the baseline and the others
    // line up with the names below: the short chat, then 400, then 10,000.
    const [raw, ...own] = await timesToFirstText([alone.talk, ...chats]);
    for (const [index, name] of ['a short chat', ...LENGTHS.map((length) => `a chat of ${length}`)].entries()) {
      const more = `${(own[index]! / raw!).toFixed(2)} times the started SDK (${raw!.toFixed(0)} ms)`;
      lines.push(`first text of a started agent in ${name}: ${own[index]!.toFixed(0)} ms, ${more}`);
    }
    return lines;
  } finally {
    alone.close();
    client.destroy();
    await server.stop();
    await model.close();
    home.dispose();
  }
}

/**
 * Makes a function that sends one message to this chat and ends when its turn is complete. onText
 * may be called many times in a turn, so the caller has to pick out the first.
 */
function speakThrough(client: WsRpcClient, sessionId: string): Speaker['talk'] {
  return async (message, onText) => {
    const complete = Promise.withResolvers<void>();
    // The listener is in place before the message goes out, so no early text is lost. Events of
    // other chats come in here too and are passed over.
    const stopListening = client.on(C.sessions.EVENT, (heard) => {
      const event = heard as SessionEvent;
      if (event.sessionId !== sessionId) return;
      // Either kind counts as text, so an answer that comes without deltas is timed as well.
      if (event.type === 'text_delta' || event.type === 'text_complete') onText();
      if (event.type === 'complete') complete.resolve();
    });
    await client.invoke(C.sessions.SEND_MESSAGE, sessionId, message);
    await complete.promise;
    // The same chat is spoken to again in later rounds, and an old listener would report their
    // text to a finished turn.
    stopListening();
  };
}

async function measureRest(pid: number): Promise<string> {
  await wait(SETTLE_MS);
  const before = processorMsOf(pid);
  await wait(REST_MS);
  // 50 ms of processor time within the 10,000 ms make 0.5 %. Work on several cores adds up, so the
  // share can pass 100.
  const share = (100 * (processorMsOf(pid) - before)) / REST_MS;
  return `server and agents at rest after ${CHATS} chats: ${megabytesOf(pid).toFixed(0)} MB, ${share.toFixed(1)} % of a processor`;
}

/** They take turns, so that a busy moment of the machine hits all alike. The first round starts the executables. */
async function timesToFirstText(talks: Speaker['talk'][]): Promise<number[]> {
  const times = talks.map((): number[] => []);
  for (let turn = 0; turn <= TURNS; turn++) {
    for (const [index, talk] of talks.entries()) {
      const start = performance.now();
      let time: number | undefined;
      // The assignment happens only while there is no time yet, so later pieces of text don't move
      // it.
      await talk(`Message ${turn}`, () => void (time ??= performance.now() - start));
      if (time === undefined) throw new Error('A turn ended without an answer');
      // Turn 0 is run but not kept, which leaves seven times for each talk.
      if (turn > 0) times[index]!.push(time);
      await wait(PAUSE_MS);
    }
  }
  return times.map(median);
}
