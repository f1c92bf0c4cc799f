/*
 * Opens two desktop windows on a workspace of a second server, reached through a proxy that is cut
 * again and again, while a colleague connected directly makes agents answer and changes the list
 * of chats. The session files on that server's disk are what both windows are compared with in the
 * end. cutTwoWindows sets everything up and owns its release, cutWhileWorking causes the
 * disturbance, and readChats and compare do the checking once the answers are on disk.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import type { Workspace } from '@velto/shared/config/types';
import type { Session } from '@velto/shared/protocol/sessions';
import { startApplication, type TestApplication } from '@velto/test-kit/application';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import type { Page } from 'playwright-core';
import { CuttingProxy } from '../lib/network/cutting-proxy.ts';
import { PATIENCE_MS, settle } from '../lib/settle.ts';

/** More than a server keeps for an absent client. */
const FLOOD_EVENTS = 520;

export default async function run(): Promise<string[]> {
  const { answers, chats } = await cutTwoWindows(20);
  return [`after 20 cuts both windows show the ${chats} chats and ${answers} answers that are on disk`];
}

/** Somebody else who works on the second server, over a line that holds. */
class Colleague {
  readonly #client: WsRpcClient;
  readonly #workspaceId: string;

  constructor(client: WsRpcClient, workspaceId: string) {
    this.#client = client;
    this.#workspaceId = workspaceId;
  }

  create = async (name: string) =>
    ((await this.#client.invoke('sessions:create', this.#workspaceId, { name })) as Session).id;
  remove = (id: string) => this.#client.invoke('sessions:delete', id);
  ask = (id: string) => this.#client.invoke('sessions:sendMessage', id, 'Go on');
  rename = (id: string, name: string) => this.#client.invoke('sessions:command', id, { type: 'rename', name });
  /**
   * Which of the names wins does not matter, as the flooded chat is deleted right afterwards.
   */
  flood = (id: string) => Promise.all(Array.from({ length: FLOOD_EVENTS }, (_, n) => this.rename(id, `Noise ${n}`)));

  untilIdle(): Promise<void> {
    const list = () => this.#client.invoke('sessions:get') as Promise<Session[]>;
    // The callback gives false when no session is processing, and otherwise a text that says what
    // is still wrong. The other callers of settle follow the same pattern.
    return settle(async () => (await list()).some(({ isProcessing }) => isProcessing) && 'An agent never ends');
  }
}

function readChats(sessionsFolder: string) {
  const chats = readdirSync(sessionsFolder, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  return chats.map(({ name: id }) => {
    // Without trim, a newline at the end would leave an empty last line, which JSON.parse rejects.
    const lines = readFileSync(join(sessionsFolder, id, 'session.jsonl'), 'utf8').trim();
    // The first line is the header with the chat's name, each later line one message.
    const [header, ...messages] = lines.split('\n').map((line) => JSON.parse(line) as Record<string, string>);
    const answers = messages.filter(({ type }) => type === 'assistant').map(({ content }) => content!);
    return { id, name: header!.name!, answers };
  });
}

type Chat = ReturnType<typeof readChats>[number];

const rowOf = (window: Page, id: string) => window.locator(`[data-session-id="${id}"]`);

async function compare(window: Page, chats: Chat[]): Promise<void> {
  await settle(async () => {
    const rows = await window.locator('[data-session-id]').allInnerTexts();
    // A row may hold more text than the name, hence includes. The equal count catches a deleted
    // chat that is still listed.
    const isSame = rows.length === chats.length && chats.every(({ name }) => rows.some((row) => row.includes(name)));
    return !isSame && `A window lists ${JSON.stringify(rows)} for ${chats.map(({ name }) => name)}`;
  });
  // Chats without an answer, such as the spare one, are checked by their row only.
  for (const { id, answers } of chats.filter((chat) => chat.answers.length > 0)) {
    await rowOf(window, id).click();
    await settle(async () => {
      const text = await window.locator('[data-panel-role=content]').innerText();
      // Matches "Answer 7:" with the lowercase words after it and a final period if there is one.
      // An answer that stopped halfway gives a shorter text and so differs from the one on disk.
      const shown: string[] = text.match(/Answer \d+:[ a-z]*\.?/g) ?? [];
      const isWorking = (await window.getByRole('button', { name: 'Stop', exact: true }).count()) > 0;
      // The panel may show only the latest answers: if it shows two, they must equal the last two
      // on disk. At least one must be there.
      const isSame = shown.length > 0 && String(shown) === String(answers.slice(-shown.length));
      // A Stop button means that the window still takes the agent for working, which is wrong in
      // the end even if the text is right.
      return (isWorking || !isSame) && `A window shows ${JSON.stringify(text)} for ${JSON.stringify(answers)}`;
    });
  }
}

async function openTwoWindows(app: TestApplication, folder: string, remoteServer: object): Promise<Page[]> {
  const first = await app.window();
  await first.getByRole('textbox', { name: 'Message' }).waitFor();
  // The expression runs inside the page, where the JSON array is spread into the arguments.
  const creation = `desktopAPI.createWorkspace(...${JSON.stringify([folder, 'Far', remoteServer])})`;
  const { id } = await first.evaluate<Workspace>(creation);
  await first.evaluate('desktopAPI.menuNewWindow()');
  const windows = [first, await app.window(1)];
  for (const window of windows) {
    await window.getByRole('textbox', { name: 'Message' }).waitFor();
    // Setting location.search reloads the window with the new workspace. void keeps the assigned
    // string from being the result.
    await window.evaluate(`void (location.search = '?workspaceId=${id}')`);
  }
  return windows;
}

/** Every third cut, from the first on, lasts until the answer is over and the server has dropped the missed events. */
async function cutWhileWorking(cuts: number, line: CuttingProxy, colleague: Colleague, talks: string[]) {
  let spare = await colleague.create('Spare');
  for (let cut = 0; cut < cuts; cut++) {
    // The two talks take turns: cut 0 falls into the first, cut 1 into the second, cut 2 into the
    // first again.
    await colleague.ask(talks[cut % talks.length]!);
    // Between 200 and 700 ms, so that the cuts meet the answers at different points.
    await wait(200 + Math.random() * 500);
    const isLong = cut % 3 === 0;
    // This span is only an upper limit; cutFor(0) below ends the absence once the agents are idle.
    if (isLong) line.cutFor(PATIENCE_MS);
    else if (Math.random() < 0.5) line.cutUnnoticed();
    else line.cut();
    if (isLong) await colleague.flood(spare);
    // The list changes right after the cut, so the windows have both a removed and a new chat to
    // catch up on.
    await colleague.remove(spare);
    // The period at the end matters to compare, which searches for names within rows: "cut 1." is
    // not part of "cut 12.", but "cut 1" would be.
    spare = await colleague.create(`Spare after cut ${cut}.`);
    // The next question must not meet an agent that is still answering, as the end counts on one
    // answer for each cut.
    await colleague.untilIdle();
    if (isLong) line.cutFor(0);
    await wait(Math.random() * 1500);
  }
}

/** Throws unless two windows on a second server's workspace show in the end what is on its disk. */
export async function cutTwoWindows(cuts: number): Promise<{ chats: number; answers: number }> {
  // Releases in reverse order, also after a failure: the application quits first, then the proxy,
  // the clients and the server go, and the homes and the model last.
  await using owned = new AsyncDisposableStack();
  let asked = 0;
  // The number makes each answer unique across both talks, so one shown in the wrong chat or twice
  // does not match.
  const answer = () => ({ text: `Answer ${++asked}: ${'word '.repeat(30)}end.`, pace: 40 });
  const model = owned.adopt(await startFakeAnthropic(answer), (server) => server.close());
  const makeHome = () => owned.adopt(makeTestHome(), (home) => home.dispose());
  const [here, there] = [makeHome(), makeHome()];
  await Promise.all([here, there].map((home) => seedConnection(home, model.url)));
  const server = owned.adopt(await startTestServer(there), (started) => started.stop());
  const connect = async (id?: string) => owned.adopt(await server.connect(id), (client) => client.destroy());
  // The first connection only finds out the workspace; the colleague gets a second one that is
  // opened with its id.
  const workspace = ((await (await connect()).invoke('workspaces:get')) as Workspace[])[0]!;
  const colleague = new Colleague(await connect(workspace.id), workspace.id);
  const talks = [await colleague.create('First talk'), await colleague.create('Second talk')];

  // Only the application goes through this proxy. The colleague talks to the server directly and
  // is not affected by the cuts.
  const line = owned.adopt(new CuttingProxy(Number(new URL(server.url).port)), (proxy) => proxy.close());
  const remote = { url: `ws://127.0.0.1:${await line.listen()}`, token: server.token, remoteWorkspaceId: workspace.id };
  const app = owned.adopt(await startApplication(here), (started) => started.quit());
  const windows = await openTwoWindows(app, join(here.path, 'far'), remote);
  // Each window has both chats loaded, and one of them on screen.
  for (const [index, window] of windows.entries()) {
    // The chat clicked last stays on screen: the second talk in the first window, the first talk
    // in the other.
    for (const id of index === 0 ? talks : talks.toReversed()) await rowOf(window, id).click();
  }

  await cutWhileWorking(cuts, line, colleague, talks);
  const read = () => readChats(join(workspace.rootPath, 'sessions'));
  const countAnswers = () => read().flatMap(({ answers }) => answers).length;
  // The files are compared only when they hold at least one answer for each cut.
  await settle(async () => countAnswers() < cuts && 'Answers are missing on disk');
  for (const window of windows) await compare(window, read());
  return { chats: read().length, answers: countAnswers() };
}
