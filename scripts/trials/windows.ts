/*
 * Runs the project's own scripts under wine in pseudo-terminals and checks them from outside. One
 * script run per fake model stores a connection; then the server starts, each backend answers in a
 * chat, Ctrl+C stops the server, and a second start has to find the chats again. open starts such
 * a script and collects its output, and startServer builds on it, pairing a connected window with
 * a stop that checks how the server ended. The engine's tests run last and add their lines to the
 * report.
 */
import assert from 'node:assert/strict';
import { existsSync, globSync, renameSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { type IPty, spawn } from '@lydell/node-pty';
import { createNodeClient } from '@velto/server-core/transport/node-client';
import type { Workspace } from '@velto/shared/config/types';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { Session } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { WatchingWindow } from '../lib/watching-window.ts';
import { NODE, onWindows, type WindowsComputer } from '../lib/windows/computer.ts';
import { serveGit } from '../lib/windows/git-server.ts';
import { runTests } from '../lib/windows/tests.ts';

const TOKEN = 'test-token-0123456789abcdef';
/**
 * Five minutes, which apply separately to the server's start, the client's connection, and the
 * server's end.
 */
const PATIENCE_MS = 300_000;
/** An agent's first start takes wine longer than the server waits. */
const TRIES = 3;
/**
 * The keys must be those of models in run, because the expected answer is built from them on both
 * sides.
 */
const BACKENDS = { anthropic: 'anthropic-api', openai: 'pi-api-key' };

/**
 * What a user of Windows does in a terminal, played by wine on Linux: the headless server, a chat with each agent
 * program, Ctrl+C, the server again. Then the engine's tests, whose failures are told by name.
 */
export default (): Promise<string[]> => onWindows(run);

async function run(computer: WindowsComputer): Promise<string[]> {
  await serveGit(computer);
  await using owned = new AsyncDisposableStack();
  const models = {
    anthropic: owned.adopt(await startFakeAnthropic(), ({ close }) => close()),
    openai: owned.adopt(await startFakeOpenAi(), ({ close }) => close()),
  };
  for (const [protocol, model] of Object.entries(models)) {
    model.respond(() => ({ text: `${protocol} answers` }));
    const { ended } = open(computer, 'packages/test-kit/src/seed-connection.ts', model.url, protocol);
    // The script must have ended well before the server starts, and the two runs follow one
    // another.
    assert.equal(await ended, 0, `No connection for ${protocol}`);
  }
  const chats = new Map<string, string>();
  let server = await startServer(computer);
  for (const [protocol, llmConnection] of Object.entries(BACKENDS)) {
    chats.set(protocol, await talk(server.window, llmConnection, `${protocol} answers`));
  }
  await server.stop();
  // Done between stop and start, while no server is using the folders. The second server then has
  // to read the chats through the links.
  for (const id of chats.values()) moveToCloud(computer, id);
  server = await startServer(computer);
  for (const [protocol, id] of chats) {
    const { messages } = await server.window.invoke<Session>(C.sessions.GET_MESSAGES, id);
    assert.equal(messages.at(-1)?.content, `${protocol} answers`);
  }
  await server.stop();
  return ['both agents answer', 'Ctrl+C, start: the chats are there', ...(await runTests(computer))];
}

/** To wine, a folder behind a link of Linux bears the mark that OneDrive gives to all that it keeps. */
function moveToCloud({ home }: WindowsComputer, chatId: string): void {
  // The star stands for the workspace's folder, whose name is not known here; the chat's id picks
  // the right one.
  const [folder] = globSync(join(home, '.velto/workspaces/*/sessions', chatId));
  renameSync(folder!, join(home, chatId));
  symlinkSync(join(home, chatId), folder!);
}

function open(computer: WindowsComputer, file: string, ...words: string[]) {
  const [wine, node] = NODE;
  // Port 0 leaves the choice to the system, so startServer has to read the real address from the
  // output.
  const env = { ...computer.env, VELTO_SERVER_TOKEN: TOKEN, VELTO_RPC_PORT: '0' };
  // Up to 500 columns a line is not wrapped, which keeps the address in one piece for the search
  // in startServer.
  const terminal: IPty = spawn(wine, [node, file, ...words], { cols: 500, cwd: computer.project, env });
  let output = '';
  terminal.onData((text) => (output += text));
  const ended = new Promise<number>((resolve) => terminal.onExit(({ exitCode }) => resolve(exitCode)));
  // A function, because the text goes on growing after open has returned.
  return { terminal, ended, output: () => output };
}

async function startServer(computer: WindowsComputer) {
  const { terminal, ended, output } = open(computer, 'scripts/server.mjs');
  const end = Date.now() + PATIENCE_MS;
  let url: string | undefined;
  // Looks through all output so far every 100 ms, so it does not matter in how many pieces the
  // line arrived.
  while (!(url = /listening on (ws:\S+)/.exec(output())?.[1])) {
    if (Date.now() > end) throw new Error(`The server did not start: ${output()}`);
    await wait(100);
  }
  const client = createNodeClient(url, { token: TOKEN, connectTimeout: PATIENCE_MS });
  client.connect();
  await client.ensureConnected('sessions:get');
  return {
    window: new WatchingWindow(client),
    /** Ctrl+C, as a user presses it. */
    async stop() {
      // The client goes first, so that it does not meet the server's end as a lost connection.
      client.destroy();
      // This is the character that a terminal sends for Ctrl+C, so the program gets it the way it
      // would from a keyboard.
      terminal.write('\x03');
      // If time runs out, the code is the text "still runs", which fails the comparison with 0 and
      // appears in its message. The unref'd timer does not hold up the end of the process.
      const code = await Promise.race([ended, wait(PATIENCE_MS, 'still runs', { ref: false })]);
      assert.equal(code, 0, `Ctrl+C: ${code}\n${output()}`);
      assert(!existsSync(join(computer.home, '.velto/.server.lock')), 'Ctrl+C ended the server before it had saved');
    },
  };
}

/** Answers the chat's id. */
async function talk(window: WatchingWindow, llmConnection: string, expected: string): Promise<string> {
  const [workspace] = await window.invoke<Workspace[]>(C.workspaces.GET);
  await window.invoke(C.window.SWITCH_WORKSPACE, workspace!.id);
  const chat = await window.invoke<Session>(C.sessions.CREATE, workspace!.id, { llmConnection });
  // Must come before the first message, because the count of ends below relies on the chat's
  // events being recorded.
  window.follow(chat);
  let last: string | undefined;
  for (let attempt = 1; attempt <= TRIES; attempt++) {
    // Earlier tries leave their ends in the list, so the second try starts from one and waits for
    // two.
    const ends = () => window.events.get(chat.id)!.filter(({ type }) => type === 'complete').length;
    const before = ends();
    await window.invoke(C.sessions.SEND_MESSAGE, chat.id, 'Are you there?');
    await window.until(() => ends() > before, 'for an answer');
    last = window.session(chat.id).messages.at(-1)?.content;
    // A try may end with something other than the answer, such as an error; the question is then
    // asked again in the same chat.
    if (last === expected) return chat.id;
  }
  throw new Error(`Instead of "${expected}" it said "${last}"`);
}
