/*
 * Plays a day's work in one window of the desktop application: chats with tool calls, a scheduled
 * flow and a canvas. `Work` mostly calls the `desktopAPI` of the page and uses the visible
 * interface where the drawing matters. `begin` must come first, because it finds the workspace
 * that the other methods need. `addSource` belongs before `createChats`, which enables that source
 * by its slug, and `chat` works through the chats made there. Failures and waits in vain end in an
 * exception.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Workspace } from '@velto/shared/config/types';
import type { Session } from '@velto/shared/protocol/sessions';
import type { Page } from 'playwright-core';
import { orderFor } from './working-model.ts';
import { settle } from '../settle.ts';

/**
 * Twenty chats in groups of four make five groups, and five turns each make a hundred messages.
 * The two connections alternate, so each serves ten chats.
 */
const CHATS = 20;
const TURNS = 5;
const AT_ONCE = 4;
const CONNECTIONS = ['anthropic-api', 'pi-api-key'];
const LOCAL_SERVER = join(import.meta.dirname, '../../../packages/shared/src/mcp/local-server-fixture.ts');
/**
 * The backslashes keep `\${...}` as text for the flow to fill in; without them JavaScript would
 * try to evaluate it here.
 */
const FLOW = `id: report
title: Report
description: Sums the day up
steps:
  - { id: read, prompt: Read the notes }
  - { id: sum, inputs: { notes: { from: '\${steps.read.output}' } }, prompt: 'Sum up \${inputs.notes}' }`;

/**
 * Asks four times a second; `settle` gets `false` once the condition holds and the complaint as
 * long as it doesn't.
 */
export async function until(what: string, holds: () => boolean | Promise<boolean>, patienceMs = 180_000) {
  await settle(async () => !(await holds()) && `Waited in vain for ${what}`, { patienceMs, everyMs: 250 });
}

/** What a person does in one window over a day. */
export class Work {
  readonly #page: Page;
  readonly #chats: string[] = [];
  #workspace!: Workspace;

  constructor(page: Page) {
    this.#page = page;
  }

  /**
   * The message box shows that the interface is ready for calls. Runs again after a reload, when
   * the page starts afresh.
   */
  async begin(): Promise<void> {
    await this.#page.getByRole('textbox', { name: 'Message' }).waitFor();
    this.#workspace = (await this.#call<Workspace[]>('getWorkspaces'))[0]!;
  }

  /**
   * Writes the source straight into the workspace's folder instead of calling the application. The
   * folder's name, the `slug` and the entry in `enabledSourceSlugs` have to agree.
   */
  addSource(): void {
    const folder = join(this.#workspace.rootPath, 'sources/local');
    const mcp = { transport: 'stdio', command: process.execPath, args: [LOCAL_SERVER] };
    const config = { id: 'local', slug: 'local', name: 'Local', provider: 'local', enabled: true, type: 'mcp', mcp };
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'config.json'), JSON.stringify(config));
  }

  async createChats(): Promise<void> {
    for (let index = 0; index < CHATS; index++) {
      const llmConnection = CONNECTIONS[index % CONNECTIONS.length];
      // 'allow-all' keeps tool calls from waiting for a permission that nobody would give.
      const options = { llmConnection, permissionMode: 'allow-all', enabledSourceSlugs: ['local'], skipWarmUp: true };
      this.#chats.push((await this.#inWorkspace<Session>('createSession', options)).id);
    }
    // A window is not told of chats that were made over its own connection.
    await this.#page.reload();
    // The reloaded page has to be ready again before the next call; the ids in `#chats` live
    // outside it and survive.
    await this.begin();
  }

  /** Answers the tool calls that succeeded; throws at one that failed. */
  async chat(): Promise<number> {
    let calls = 0;
    for (let first = 0; first < CHATS; first += AT_ONCE) {
      const ids = this.#chats.slice(first, first + AT_ONCE);
      // The chats of a group talk side by side, but are read one after another, since the one
      // window shows a single chat at a time.
      await Promise.all(ids.map((id) => this.#talk(id)));
      for (const id of ids) calls += await this.#read(id);
    }
    return calls;
  }

  async runScheduledFlow(): Promise<void> {
    await this.#inWorkspace('saveFlow', { yaml: FLOW });
    // Fires every minute, so the first run begins within about a minute, well inside the three
    // minutes that `until` allows.
    const schedule = { cron: '* * * * *', actions: [{ type: 'flow', flow: 'report' }] };
    await this.#inWorkspace('createAutomation', 'SchedulerTick', schedule);
    await until('the scheduled flow', async () => {
      const runs = await this.#inWorkspace<{ status: string }[]>('listFlowRuns', 'report');
      return runs.some(({ status }) => status === 'completed');
    });
    // Otherwise the flow would start again each minute during the rest of the work.
    await this.#inWorkspace('setAutomationEnabled', 'SchedulerTick', 0, false);
  }

  async runCanvas(): Promise<void> {
    // Takes up a canvas that is already there, so a new one is made only when the list is empty.
    const [known] = await this.#inWorkspace<{ id: string }[]>('listAirCanvases');
    const { id } = known ?? (await this.#inWorkspace<{ id: string }>('createAirCanvas', 'Day'));
    const ids = ['a', 'b', 'c'];
    const added = ids.map((block, index) => ({
      record: { id: block, x: index * 520, y: 0, prompt: 'Think', enabled: true, status: 'idle', createdAt: 1 },
    }));
    // Links the blocks in a chain: `slice(1)` leaves b and c, whose indexes 0 and 1 point at a and
    // b, which gives a to b and b to c.
    const edges = ids.slice(1).map((to, index) => ({ from: ids[index], to }));
    const changes = { blocks: { added, removed: [], changed: [] }, edges: { added: edges, removed: [] } };
    await this.#inWorkspace('changeAirCanvas', id, changes);
    await this.#page.keyboard.press('ControlOrMeta+e');
    await this.#page.locator('.air-card').first().waitFor();
    await this.#inWorkspace('runAirGroup', id, ids);
    const { blocks } = await this.#inWorkspace<{ blocks: { status: string }[] }>('getAirCanvas', id);
    // Looks at the whole canvas, so a block that was there before must be done as well.
    if (blocks.some(({ status }) => status !== 'done')) throw new Error('A block of the canvas did not end well');
  }

  async #talk(id: string): Promise<void> {
    for (let turn = 1; turn <= TURNS; turn++) {
      // Chat and turn are both part of the file's name, so chats that talk side by side don't
      // write to the same file.
      await this.#call('sendMessage', id, orderFor(join(this.#workspace.rootPath, `notes-${id}-${turn}.txt`)));
      await until(`answer ${turn} of chat ${id}`, async () => {
        const { messages, isProcessing } = await this.#call<Session>('getSessionMessages', id);
        // Both conditions are needed: right after sending, the chat may not be processing yet, and
        // a first message may arrive while tools are still to run. More messages than turns are
        // fine.
        return !isProcessing && messages.filter(({ role }) => role === 'assistant').length >= turn;
      });
    }
  }

  async #read(id: string): Promise<number> {
    await this.#page.locator(`[data-session-id="${id}"]`).click();
    // Waits for the answer to be drawn, so this also proves that the window shows what the session
    // holds.
    await this.#page.locator('[data-panel-role=content]').getByText('wrote down what I found').first().waitFor();
    const { messages } = await this.#call<Session>('getSessionMessages', id);
    const calls = messages.filter(({ role }) => role === 'tool');
    // Any status but 'completed' counts as failed, a missing one included.
    const failed = calls.find(({ toolStatus }) => toolStatus !== 'completed');
    if (failed) throw new Error(`A tool call failed: ${JSON.stringify(failed)}`);
    return calls.length;
  }

  #inWorkspace<T>(method: string, ...args: unknown[]): Promise<T> {
    return this.#call<T>(method, this.#workspace.id, ...args);
  }

  /**
   * Builds a script for the page, so arguments must survive JSON: an `undefined` among them
   * arrives as null. `evaluate` waits for the promise and passes on its rejection.
   */
  #call<T>(method: string, ...args: unknown[]): Promise<T> {
    return this.#page.evaluate<T>(`desktopAPI.${method}(...${JSON.stringify(args)})`);
  }
}
