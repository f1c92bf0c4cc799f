/*
 * Tests that a canvas edited by two windows and an assistant loses nothing while the line to its
 * server is cut at random and the server is killed once. The windows reach the server through a
 * cutting proxy, while a witness talks to it directly, starts runs and reads what is stored. Each
 * round runs one job block, has the assistant add a step and both windows edit, then undoes one
 * window's last step. At the end the totals that follow from the number of rounds are compared
 * with the stored canvas and with what both windows show.
 */
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import { canvasChanges, type AirBlock, type AirBlockOutput, type AirCanvas } from '@velto/shared/air/spec';
import type { Workspace } from '@velto/shared/config/types';
import { ON_CANVAS, startApplication, type TestApplication } from '@velto/test-kit/application';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import type { Responder } from '@velto/test-kit/models/scripted-turn';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import type { Page } from 'playwright-core';
import { CuttingProxy } from '../lib/network/cutting-proxy.ts';
import { settle } from '../lib/settle.ts';

const ROUNDS = 12;
/** How far an arrow key moves a card. */
const NUDGE = 16;
/**
 * Both the id and the prompt of the card that the windows move. Its copies keep the prompt under
 * other ids, which is how they are counted.
 */
const SHARED = 'shared';

export default async function run(): Promise<string[]> {
  const { blocks, undone } = await cutCanvas(ROUNDS);
  return [
    `after ${ROUNDS} cuts and a kill, disk and both windows hold all ${blocks} blocks and ${ROUNDS} answers`,
    `${undone} steps were undone, each taking back nothing but itself`,
  ];
}

/**
 * Plays the model for blocks and assistant alike. A job's answer names its job and closes with
 * "end.", so a cut or misplaced one can be told. Among the assistant's wishes the last counts:
 * after "Add step-4" the first request gets the edit, and the next, with a tool_result behind the
 * wish, gets "Added." instead of a second edit.
 */
const respond: Responder = ({ body }) => {
  const said = JSON.stringify(body.messages);
  const job = /Do (job-\d+)/.exec(said)?.[1];
  if (job) return { text: `Result of ${job}: ${'word '.repeat(20)}end.`, pace: 60 };
  const wish = [...said.matchAll(/Add (step-\d+)/g)].at(-1);
  if (!wish || said.includes('tool_result', wish.index)) return { text: 'Added.' };
  return { tools: [{ name: 'mcp__session__edit_canvas', input: { edits: [{ op: 'add_step', prompt: wish[1] }] } }] };
};

const card = (id: string, x: number, y: number, prompt: string): AirBlock => ({
  id,
  x,
  y,
  prompt,
  enabled: true,
  status: 'idle',
  createdAt: 0,
});

/** Starts runs and the assistant, and reads the canvas, over a line that holds. */
class Witness {
  client: WsRpcClient;
  readonly #place: string[];

  constructor(client: WsRpcClient, workspaceId: string, canvasId: string) {
    this.client = client;
    this.#place = [workspaceId, canvasId];
  }

  ask = <T = AirCanvas>(name: string, ...args: unknown[]) =>
    this.client.invoke(`air:${name}`, ...this.#place, ...args) as Promise<T>;

  untilBlock(wanted: string, isIt: (block: AirBlock) => boolean): Promise<void> {
    // The callback gives false once a block fits, and otherwise the words for what is still
    // missing.
    return settle(async () => !(await this.ask('getCanvas')).blocks.some(isIt) && `No block is ${wanted}`);
  }

  /**
   * Sums up the stored canvas in the form that cutCanvas expects. An answer counts only under the
   * block whose id it names and with its closing word, so one cut short or filed elsewhere lowers
   * the number.
   */
  async read() {
    const { blocks } = await this.ask('getCanvas');
    const answers = await this.ask<AirBlockOutput[]>('readBlockOutputs');
    const { x, y } = blocks.find(({ id }) => id === SHARED)!;
    return {
      place: { x, y },
      copies: blocks.filter(({ id, prompt }) => prompt === SHARED && id !== SHARED).length,
      steps: blocks.filter(({ prompt }) => prompt.startsWith('step-')).length,
      answers: answers.filter(({ blockId, text }) => text.startsWith(`Result of ${blockId}:`) && text.endsWith('end.'))
        .length,
    };
  }
}

async function openTwoWindows(app: TestApplication, folder: string, remoteServer: object): Promise<Page[]> {
  const first = await app.window();
  await first.locator('[data-air-plane]').waitFor();
  const creation = `desktopAPI.createWorkspace(...${JSON.stringify([folder, 'Far', remoteServer])})`;
  const { id } = await first.evaluate<Workspace>(creation);
  await first.evaluate('desktopAPI.menuNewWindow()');
  const windows = [first, await app.window(1)];
  for (const window of windows) {
    await window.locator('[data-air-plane]').waitFor();
    await window.evaluate(`void (location.search = '?workspaceId=${id}')`);
    // The witness put the shared card on the remote canvas, so seeing it shows that the window has
    // arrived there.
    await window.locator(`[data-drag-id="${SHARED}"]`).waitFor();
  }
  return windows;
}

/** Both windows move the same card, one left and one up, which keeps it the first that Tab finds. Then they copy it. */
async function edit(window: Page, index: number): Promise<void> {
  await wait(Math.random() * 600);
  await window.locator('[data-air-plane]').focus();
  // Each edit moves the shared card by one NUDGE along the window's own axis. The copy comes last,
  // so a later Control+z takes back a copy and the expected place needs no correction.
  for (const key of ['Escape', 'Tab', index === 0 ? 'ArrowLeft' : 'ArrowUp', 'Control+d']) {
    await window.keyboard.press(key);
  }
}

/**
 * Picks cutFor with up to three seconds in 30% of cases, cutUnnoticed in 30% and cut in 40%. The
 * pause can outlast the windows' own 600 ms, so a cut may fall before, during or after their
 * edits.
 */
async function cutAtRandom(line: CuttingProxy): Promise<void> {
  await wait(Math.random() * 1200);
  const kind = Math.random();
  if (kind < 0.3) line.cutFor(Math.random() * 3000);
  else if (kind < 0.6) line.cutUnnoticed();
  else line.cut();
}

async function compare(window: Page, { x, y }: { x: number; y: number }, blocks: number, answers: number) {
  await settle(async () => {
    await window.getByRole('button', { name: 'Show everything' }).dispatchEvent('click');
    await wait(400);
    const shown = await window.locator('.air-card').count();
    const style = await window.locator(`[data-id="${SHARED}"]`).getAttribute('style');
    // Spaces are dropped so that the way the style is written does not matter. After 13 edits by
    // each window it must hold translate(-208px,-208px).
    const isSame = shown === blocks && style?.replaceAll(' ', '').includes(`translate(${x}px,${y}px)`);
    return !isSame && `A window shows ${shown} of ${blocks} blocks, and the one for ${x}, ${y} with ${style}`;
  });
  await window.keyboard.press('Control+f');
  await window.locator('#air input:focus').fill('Result of');
  await window.getByText(`${answers} found`).waitFor();
}

/** Throws if an edit or an answer is lost among two windows and the assistant, or an undo takes back too much. */
async function cutCanvas(rounds: number): Promise<{ blocks: number; undone: number }> {
  await using owned = new AsyncDisposableStack();
  const model = owned.adopt(await startFakeAnthropic(respond), (started) => started.close());
  const makeHome = () => owned.adopt(makeTestHome(), (home) => home.dispose());
  const [here, there] = [makeHome(), makeHome()];
  await Promise.all([here, there].map((home) => seedConnection(home, model.url)));
  let server = await startTestServer(there);
  // Reads the variable only at disposal, so it stops the server that took the killed one's place.
  owned.defer(() => server.stop());
  const { port } = new URL(server.url);
  const connect = async () => owned.adopt(await server.connect(), (client) => client.destroy());
  const client = await connect();
  const [{ id: workspaceId }] = (await client.invoke('workspaces:get')) as [Workspace];
  const empty = (await client.invoke('air:createCanvas', workspaceId, '')) as AirCanvas;
  const witness = new Witness(client, workspaceId, empty.id);
  const jobs = Array.from({ length: rounds }, (_, n) => card(`job-${n}`, 600, n * 300, `Do job-${n}`));
  await witness.ask('changeCanvas', canvasChanges(empty, { ...empty, blocks: [card(SHARED, 0, 0, SHARED), ...jobs] }));

  const line = owned.adopt(new CuttingProxy(Number(port)), (proxy) => proxy.close());
  const remote = { url: `ws://127.0.0.1:${await line.listen()}`, token: server.token, remoteWorkspaceId: workspaceId };
  const app = owned.adopt(await startApplication(here, ON_CANVAS), (started) => started.quit());
  const windows = await openTwoWindows(app, join(here.path, 'far'), remote);

  let undone = 0;
  for (const [round, { id }] of jobs.entries()) {
    await witness.ask('runBlock', id);
    // Halfway, in round 6 of 12, the server is killed just after a block was started. Both windows
    // edit while there is no server, and these edits must still arrive. The new server is then
    // asked to run the same block again.
    if (round === Math.floor(rounds / 2)) {
      await server.kill();
      witness.client.destroy();
      await Promise.all(windows.map(edit));
      // The proxy was made for this port, so the new server has to listen on it for the windows to
      // come back.
      server = await startTestServer(there, { VELTO_RPC_PORT: port });
      witness.client = await connect();
      await witness.ask('runBlock', id);
    }
    await Promise.all([witness.ask('askAssistant', `Add step-${round}`), cutAtRandom(line), ...windows.map(edit)]);
    await witness.untilBlock(`step-${round}`, ({ prompt }) => prompt === `step-${round}`);
    // By now the other window and the assistant have made steps after this window's last.
    await windows[round % 2]!.keyboard.press('Control+z');
    undone++;
    await witness.untilBlock(`${id} and done`, (block) => block.id === id && block.status === 'done');
  }

  // One more than the rounds, for the edits made while the server was down. With 12 rounds each
  // window edits 13 times, which puts the card at -208, -208 and leaves 2 * 13 - 12 = 14 copies.
  const edits = rounds + 1;
  const place = { x: -NUDGE * edits, y: -NUDGE * edits };
  const expected = { place, copies: 2 * edits - undone, steps: rounds, answers: rounds };
  await settle(async () => {
    const stored = await witness.read();
    return (
      !isDeepStrictEqual(stored, expected) && `Stored is ${JSON.stringify(stored)} for ${JSON.stringify(expected)}`
    );
  });
  // With 12 rounds the shared card, 12 jobs, 14 copies and 12 steps make 39 blocks.
  const blocks = 1 + jobs.length + expected.copies + expected.steps;
  for (const window of windows) await compare(window, place, blocks, rounds);
  return { blocks, undone };
}
