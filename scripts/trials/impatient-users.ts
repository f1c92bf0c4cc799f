/*
 * Sends messages, stops and answers at random to many sessions from two windows, then checks that
 * both windows, the running server and a restarted one hold the same conversations. A message such
 * as `do:write:3:7.` instructs the fake model: it names the kind of reply, the index of the
 * session and the step, and the model's handler reads it back out of the request. The map of plans
 * links the two sides, filled while sessions are created and read when a plan is submitted.
 * Nothing is compared before the sessions have come to rest.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Message } from '@velto/core/index';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { Session } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import type { RecordedRequest, ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { assertKept, assertSameConversation, WatchingWindow } from '../lib/watching-window.ts';

/**
 * Plain text stands here twice, so it is picked in two of seven cases and each other kind in one.
 */
const KINDS = ['text', 'text', 'write', 'shell', 'question', 'plan', 'refused'] as const;

/** Users of both backends who stop, answer and go on at any moment, in two windows. */
export default async function run(): Promise<string[]> {
  const lines: string[] = [];
  for (const protocol of ['anthropic', 'openai'] as const) {
    const { asked, stops } = await beImpatient(protocol, 12, 15);
    lines.push(`${protocol}: ${asked} messages and ${stops} stops; both windows and the files tell the same`);
  }
  return lines;
}

/**
 * One object is shared by the loops of all sessions, which count up in it. Answers to questions
 * are not counted as asked.
 */
interface Told {
  asked: number;
  stops: number;
}

const pick = <T>(list: readonly T[]): T => list[Math.floor(Math.random() * list.length)]!;

async function beImpatient(protocol: 'anthropic' | 'openai', count: number, steps: number): Promise<Told> {
  const home = makeTestHome();
  const plans = new Map<string, string>();
  const respond = (request: RecordedRequest) => answer(request, home.path, plans);
  const model = await (protocol === 'anthropic' ? startFakeAnthropic(respond) : startFakeOpenAi(respond));
  await seedConnection(home, model.url, protocol);
  let server = await startTestServer(home);
  try {
    const first = await server.connect();
    const [workspace] = (await first.invoke(C.workspaces.GET)) as { id: string }[];
    first.destroy();
    const connect = async () => new WatchingWindow(await server.connect(workspace!.id));
    const windows = [await connect(), await connect()] as const;
    const sessions: Session[] = [];
    for (let index = 0; index < count; index++) {
      // Sessions 0, 2, 4 and so on ask for permission, which gives the answering timer its work;
      // the others run without asking.
      const permissionMode = index % 2 ? 'allow-all' : 'ask';
      const session = await windows[0].invoke<Session>(C.sessions.CREATE, workspace!.id, { permissionMode });
      sessions.push(session);
      for (const window of windows) window.follow(session);
      const plan = join(session.sessionFolderPath!, 'plans', 'plan.md');
      // Writing doesn't create folders, so the session's plans folder must already exist. The file
      // is there before any talk begins, because the model may name it at the first step.
      await writeFile(plan, `# Plan of ${index}`);
      // The key is a string because the handler gets the index back as text from a pattern.
      plans.set(String(index), plan);
    }
    const told: Told = { asked: 0, stops: 0 };
    // Answering has to go on until the sessions are idle: one that waits for a permission would
    // otherwise never finish, and the wait would run into its time limit.
    const stopAnswering = answerPermissions(windows[1], sessions);
    await Promise.all(sessions.map(({ id }, index) => use(windows, id, index, steps, told)));
    await untilIdle(windows[0], sessions);
    stopAnswering();

    const held = new Map<string, Message[]>();
    for (const { id } of sessions) {
      const { messages } = await windows[0].invoke<Session>(C.sessions.GET_MESSAGES, id);
      // Both windows are measured against what the server returns, and the same messages are kept
      // for the comparison after the restart.
      for (const window of windows) assertSameConversation(`Session ${id}`, window.session(id).messages, messages);
      held.set(id, messages);
    }
    for (const window of windows) window.client.destroy();
    await server.stop();
    server = await startTestServer(home);
    const reloaded = await connect();
    await assertKept(reloaded, held);
    reloaded.client.destroy();
    return told;
  } finally {
    await server.stop();
    await model.close();
    home.dispose();
  }
}

/** After a question or a plan a session rests for a moment, and then goes on with what waits. */
async function untilIdle(window: WatchingWindow, sessions: Session[]): Promise<void> {
  const end = Date.now() + 120_000;
  // Three quiet looks in a row are needed, half a second apart. A busy one sets the count back to
  // 0, so a short rest between two turns isn't taken for the end.
  for (let quiet = 0; quiet < 3;) {
    const list = await window.invoke<Session[]>(C.sessions.GET);
    // The server's list and the window can differ for a moment, so both must say that the session
    // rests, and no message may still be queued.
    const isBusy = sessions.some(
      ({ id }) =>
        list.find((one) => one.id === id)!.isProcessing ||
        window.session(id).isProcessing ||
        window.session(id).messages.some(({ isQueued }) => isQueued),
    );
    quiet = isBusy ? 0 : quiet + 1;
    if (Date.now() > end) throw new Error('The sessions do not come to rest');
    await sleep(500);
  }
}

function answerPermissions(window: WatchingWindow, sessions: Session[]): () => void {
  const answered = new Set<string>();
  const timer = setInterval(() => {
    for (const { id } of sessions) {
      for (const event of window.events.get(id)!) {
        if (event.type !== 'permission_request' || answered.has(event.request.requestId)) continue;
        // Noted before the delay, not after it: the timer comes back every 50 ms and reads all
        // events from the start, while an answer may take up to 300 ms to be sent.
        answered.add(event.request.requestId);
        void sleep(Math.random() * 300).then(() =>
          window.invoke(C.sessions.RESPOND_TO_PERMISSION, id, event.request.requestId, Math.random() < 0.7, false),
        );
      }
    }
  }, 50);
  return () => clearInterval(timer);
}

async function use(
  windows: readonly WatchingWindow[],
  id: string,
  index: number,
  steps: number,
  told: Told,
): Promise<void> {
  for (let step = 0; step < steps; step++) {
    const window = pick(windows);
    // One draw decides the step: about 55 in 100 send a message, 25 stop the session, and 20
    // answer a question. The last do nothing when this window shows no pending question.
    const chance = Math.random();
    if (chance < 0.55) {
      told.asked++;
      await window.invoke(C.sessions.SEND_MESSAGE, id, `do:${pick(KINDS)}:${index}:${step}.`);
    } else if (chance < 0.8) {
      told.stops++;
      await window.invoke(C.sessions.CANCEL, id, Math.random() < 0.2);
    } else {
      const question = window.session(id).messages.findLast(({ questionStatus }) => questionStatus === 'pending');
      if (question) {
        // The answer is itself an instruction, so the model finds a kind in it and replies with
        // plain text.
        const text = `do:text:${index}:${step}.`;
        await window.invoke(C.sessions.ANSWER_QUESTION, id, text, false, question.questionRequestId);
      }
    }
    // Squaring favours short waits: a draw of 0.5 gives 375 ms instead of 750.
    await sleep(Math.random() ** 2 * 1_500);
  }
}

function answer(request: RecordedRequest, folder: string, plans: ReadonlyMap<string, string>): ScriptedTurn {
  if (!(request.body.tools as unknown[] | undefined)?.length) return { text: 'A title' };
  const messages = request.body.messages as { role: string; content: unknown }[];
  // Only what came after the model's last reply matters. Without such a reply the index is -1, and
  // the slice starts at 0 and takes everything.
  const last = messages.slice(messages.findLastIndex(({ role }) => role === 'assistant') + 1);
  const text = JSON.stringify(last);
  // Several messages may arrive together, and the last instruction wins. `do:write:3:7.` gives
  // "write", "3" and "7"; without a match `kind` stays undefined.
  const [, kind, index = '', step] = [...text.matchAll(/do:(\w+):(\d+):(\d+)\./g)].at(-1) ?? [];
  const words = Array.from({ length: 25 }, (_, word) => `${index}.${step}.${word}`).join(' ');
  const pace = { pace: 5, pieceSize: 12 };
  // The two protocols mark a tool's result differently, by a block type or by a role. This is
  // checked before the kind, so a result is followed by closing text and not by another tool call.
  const isResult = text.includes('tool_result') || last.some(({ role }) => role === 'tool');
  if (isResult || !kind) return { text: `After ${words}`, ...pace };
  const tool = (name: string, input: Record<string, unknown>): ScriptedTurn => ({
    text: `Before ${words}`,
    tools: [{ name, input }],
    ...pace,
  });
  // The backends name their tools and fields differently, as in `Write` with `file_path` against
  // `write` with `path`, so the request's path decides which form to use.
  const isClaude = request.path.includes('messages');
  switch (kind) {
    case 'write':
      return isClaude
        ? tool('Write', { file_path: join(folder, `file-${index}-${step}.txt`), content: words })
        : tool('write', { path: join(folder, `file-${index}-${step}.txt`), content: words });
    case 'shell':
      // The short sleep keeps the command running long enough for a stop to hit it midway.
      return tool(isClaude ? 'Bash' : 'bash', { command: 'sleep 0.4; echo done' });
    case 'question':
      return tool('mcp__session__AskUser', { question: `What of ${step}?` });
    case 'plan':
      return tool('mcp__session__SubmitPlan', { planPath: plans.get(index) });
    case 'refused':
      return { status: 400, errorMessage: `No to ${step}` };
    default:
      return { text: words, ...pace };
  }
}
