import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { startApplication, type TestApplication } from '@velto/test-kit/application';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeInternet, type FakeInternet } from '@velto/test-kit/web/fake-internet';
import type { FakeModelServer } from '@velto/test-kit/models/fake-model-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import type { RecordedRequest, ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import { saveFrames } from '@velto/test-kit/plain-browser';
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect } from 'vitest';
import { said, send, turnEnded } from './window.ts';

/** The file of a failed test is run again as a whole, and the rest of it would only wait for what is not there. */
const STARTS_ANEW = Boolean(process.env['CI']);
const SCREENSHOTS = join(import.meta.dirname, '../../../../.cache/e2e');

/** A function gets the conversation so far, as JSON. */
type Answer = ScriptedTurn | ((conversation: string) => ScriptedTurn);

interface DesktopOptions {
  /** Without a connection the application begins as at its very first start. */
  connected?: boolean;
  /** What the fake model speaks, and so which backend answers. */
  protocol?: 'anthropic' | 'openai';
  /** The providers' real addresses lead to fakes too. */
  internet?: boolean;
  /** Puts files into the home before the application starts. */
  prepare?(home: TestHome): void | Promise<void>;
  env?: Record<string, string>;
  /** Starts a release instead of the sources. */
  command?: string[];
}

/** The whole application in a home of its own, talking to a fake model. */
export class Desktop {
  home!: TestHome;
  model!: FakeModelServer;
  internet?: FakeInternet;
  app!: TestApplication;
  /** The first window; another one after each restart. */
  page!: Page;
  readonly #options: DesktopOptions;
  readonly #answers: Answer[] = [];

  constructor(options: DesktopOptions = {}) {
    this.#options = options;
  }

  async start(): Promise<void> {
    const { connected = true, protocol, prepare } = this.#options;
    this.home = makeTestHome();
    saveFrames(this.home.configDir);
    const startModel = protocol === 'openai' ? startFakeOpenAi : startFakeAnthropic;
    this.model = await startModel((request) => this.#respond(request));
    if (connected) await seedConnection(this.home, this.model.url, protocol);
    if (this.#options.internet) this.internet = await startFakeInternet(this.home, this.model);
    await prepare?.(this.home);
    await this.#launch();
  }

  /** Queues what the model says to the agent's next requests. */
  answer(...turns: Answer[]): void {
    this.#answers.push(...turns);
  }

  /** What a failed test left open or unsaid would take the next one down with it. */
  async tidy(): Promise<void> {
    this.#answers.length = 0;
    await this.page.reload().catch(() => undefined);
  }

  /** Sends a message of no interest as soon as the chat rests, for what the model says to it. */
  async ask(...turns: Answer[]): Promise<void> {
    await turnEnded(this.page);
    this.answer(...turns);
    await send(this.page, 'Go on');
  }

  /** One whole exchange in the first window. */
  async chat(message: string, answer: string): Promise<void> {
    this.answer({ text: answer });
    await send(this.page, message);
    await said(this.page, answer).waitFor();
    await turnEnded(this.page);
  }

  async restart(how: 'quit' | 'kill' = 'quit'): Promise<void> {
    if (how === 'kill') await this.#placesSaved();
    await this.app[how]();
    await this.#launch();
  }

  /** Saves what each window shows, and answers where. */
  screenshot(name: string, folder = SCREENSHOTS): Promise<string[]> {
    const save = async (window: Page, index: number) => {
      const path = join(folder, `${name.replaceAll(/\W+/g, '-')}-${index + 1}.png`);
      await window.screenshot({ path });
      return path;
    };
    return Promise.all(this.app.windows().map(save));
  }

  /** Also after a start that failed half-way. */
  async dispose(): Promise<void> {
    await this.app?.quit();
    await this.internet?.close();
    await this.model?.close();
    this.home?.dispose();
  }

  /** Until then, a crash takes a window back to where it was a second ago. */
  async #placesSaved(): Promise<void> {
    const file = join(this.home.configDir, 'window-state.json');
    const places = () => readFileSync(file, 'utf8');
    for (const window of this.app.windows()) await expect.poll(places).toContain(window.url());
  }

  async #launch(): Promise<void> {
    this.app = await startApplication(this.home, this.#options.env, this.#options.command);
    this.page = await this.app.window();
  }

  #respond({ body }: RecordedRequest): ScriptedTurn {
    // Titles are asked for without any tool, at any moment; they must not take an answer away.
    if (!(body.tools as unknown[] | undefined)?.length) return { text: 'A title' };
    const answer = this.#answers.shift() ?? { text: 'All fine.' };
    return typeof answer === 'function' ? answer(JSON.stringify(body)) : answer;
  }
}

/** One application for all tests of a file. A test that fails leaves pictures of its windows. */
export function setUpDesktop(options?: DesktopOptions): Desktop {
  const desktop = new Desktop(options);
  let hasFailed = false;
  beforeAll(() => desktop.start());
  beforeEach(({ skip }) => skip(hasFailed && STARTS_ANEW, 'A test before it has failed'));
  afterEach(async ({ task }) => {
    if (task.result?.state !== 'fail') return;
    hasFailed = true;
    console.log('What the windows showed:', ...(await desktop.screenshot(task.name)));
    await desktop.tidy();
  });
  afterAll(() => desktop.dispose());
  return desktop;
}
