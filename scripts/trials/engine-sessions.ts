/*
 * Lets many sessions answer at once through a fake model, and checks that what the model gave,
 * what two windows heard and what a restarted server returns all agree. The set of answers links
 * the two ends: the model's handler adds each text it gives, and after the talk each one is looked
 * for among the shown messages. The windows share the sending but follow all sessions, so each
 * also hears talks that the other began. The conversations are held in memory across the restart
 * for the last comparison.
 */
import { isDeepStrictEqual } from 'node:util';
import { join } from 'node:path';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { Session, SessionEvent } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import type { RecordedRequest, ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { assertKept, WatchingWindow } from '../lib/watching-window.ts';

const WINDOWS = 2;

/** Twenty sessions answer at once while two windows watch. */
export default async function run(): Promise<string[]> {
  const { answers, events } = await answerAtOnce(20, 6);
  return [
    `20 sessions gave ${answers} answers at once; each of ${WINDOWS} windows heard the same ${events} events in order`,
    'every answer arrived once and whole, and after a restart each session showed what the windows had shown',
  ];
}

/** Throws when a window misses something, or shows another conversation than the one on disk. */
export async function answerAtOnce(count: number, turns: number): Promise<{ answers: number; events: number }> {
  const home = makeTestHome();
  const answers = new Set<string>();
  const model = await startFakeAnthropic((request) => answer(request, home.path, answers));
  await seedConnection(home, model.url);
  let server = await startTestServer(home);
  try {
    const first = await server.connect();
    const [workspace] = (await first.invoke(C.workspaces.GET)) as { id: string }[];
    first.destroy();
    // Reads the variable `server` at each call, so the same function reaches the new server after
    // the restart.
    const connect = async () => new WatchingWindow(await server.connect(workspace!.id));
    const windows = await Promise.all(Array.from({ length: WINDOWS }, connect));
    const sessions = await Promise.all(
      Array.from({ length: count }, () =>
        windows[0]!.invoke<Session>(C.sessions.CREATE, workspace!.id, { name: 'Named', permissionMode: 'allow-all' }),
      ),
    );
    // Following has to start before the first message is sent, or a window would miss early events
    // and the comparison would fail.
    for (const window of windows) for (const session of sessions) window.follow(session);
    // The sessions are dealt out in turn: 0 and 2 go to the first window, 1 and 3 to the second.
    await Promise.all(sessions.map(({ id }, index) => talk(windows[index % WINDOWS]!, id, turns)));
    // Both windows must have caught up, as one that lags behind would seem to have heard different
    // events.
    await Promise.all(windows.map((window) => untilIdle(window, sessions, turns)));

    const [one, other] = windows as [WatchingWindow, WatchingWindow];
    for (const { id } of sessions) {
      if (!isDeepStrictEqual(one.events.get(id), other.events.get(id)))
        throw new Error(`The windows heard different events of ${id}`);
      // One window's stream is enough here, because the line before has shown that the other's is
      // equal.
      checkStream(one.events.get(id)!);
    }
    const live = new Map(sessions.map(({ id }) => [id, one.session(id).messages]));
    checkAnswers(
      [...live.values()].flat().map(({ content }) => content),
      answers,
    );
    const { count: events } = one;
    for (const window of windows) window.client.destroy();
    await server.stop();

    server = await startTestServer(home);
    const reloaded = await connect();
    await assertKept(reloaded, live);
    reloaded.client.destroy();
    return { answers: answers.size, events };
  } finally {
    await server.stop();
    await model.close();
    home.dispose();
  }
}

/** Some messages come while the agent is at work, and wait. */
async function talk(window: WatchingWindow, id: string, turns: number): Promise<void> {
  for (let turn = 0; turn < turns; turn++) {
    await window.invoke(C.sessions.SEND_MESSAGE, id, `Message ${turn}`);
    // Turns 0, 1 and 2 are sent without a pause for the answers, and the wait comes after turn 2,
    // then after turn 5, and so on.
    if (turn % 3 === 2) await window.until(() => !window.session(id).isProcessing, `for ${id}`);
  }
}

const untilIdle = (window: WatchingWindow, sessions: Session[], turns: number) =>
  window.until(
    () =>
      sessions.every(({ id }) => {
        const { isProcessing, messages } = window.session(id);
        // A session that isn't processing may just not have begun, so the messages are counted
        // too. Those still queued don't count, since their turn is yet to come.
        const asked = messages.filter(({ role, isQueued }) => role === 'user' && !isQueued);
        return !isProcessing && asked.length === turns;
      }),
    'for the sessions to end',
  );

/** Every third answer of the model changes a file first. Each answer is a text of its own, in numbered words. */
function answer(request: RecordedRequest, folder: string, answers: Set<string>): ScriptedTurn {
  // A request without tools gets a fixed text that is not added to the answers, so it can't upset
  // their count.
  if (!(request.body.tools as unknown[] | undefined)?.length) return { text: 'A title' };
  // The size before adding serves as the running number, which makes each text unique: the first
  // runs from "0.0" to "0.39", the second from "1.0" to "1.39".
  const number = answers.size;
  const words = Array.from({ length: 40 }, (_, index) => `${number}.${index}`).join(' ');
  answers.add(words);
  const path = join(folder, `file-${number}.txt`);
  // Answers 0, 3, 6 and so on call a tool, and its result comes back in a further request with an
  // answer of its own. There can therefore be more answers than messages sent.
  const tools = number % 3 === 0 ? [{ name: 'Write', input: { file_path: path, content: words } }] : undefined;
  return { text: words, tools, pieceSize: 9, pace: 3 };
}

/** The parts of each text add up to it, and nothing follows the end. */
function checkStream(events: readonly SessionEvent[]): void {
  let text = '';
  for (const event of events) {
    if (event.type === 'text_delta') text += event.delta;
    if (event.type !== 'text_complete') continue;
    if (event.text !== text)
      throw new Error(`The parts ${JSON.stringify(text)} do not make ${JSON.stringify(event.text)}`);
    // The next text starts from nothing. Parts that come after the last end stay in `text` and
    // raise the error below the loop.
    text = '';
  }
  if (text) throw new Error(`A text did not end: ${text}`);
}

function checkAnswers(shown: string[], answers: ReadonlySet<string>): void {
  // Picks the answers by their first word, such as "7.0 ", and so leaves out what the users wrote.
  // An answer that lost its beginning fails the pattern and is then reported as missing.
  const given = shown.filter((text) => /^\d+\.0 /.test(text));
  const missing = [...answers].filter((text) => !given.includes(text));
  if (missing.length) throw new Error(`${missing.length} answers are missing or broken, the first is ${missing[0]}`);
  // Since none is missing at this point, a differing count means that something was shown more
  // than once or in a broken copy.
  if (given.length !== answers.size) throw new Error(`${given.length} answers are shown, ${answers.size} were given`);
}
