/*
 * Runs the application against a fake model and a fake Telegram, so that a script can compare what
 * two windows, a phone chat and desktop notifications tell of the same work. start has to come
 * first: it sets up the fakes and the home, then opens the windows. After that, calls go through
 * the first window, messages through the phone, and the waiting methods poll until the expected
 * words are there. end takes it all down.
 */
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startApplication, type TestApplication } from '@velto/test-kit/application';
import { FAKE_TELEGRAM_TOKEN, startFakeTelegram } from '@velto/test-kit/chat-platforms/fake-telegram';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import type { Responder } from '@velto/test-kit/models/scripted-turn';
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import type { Page } from 'playwright-core';
import { settle } from '../settle.ts';

const PERSON = 1;
/** As the system's own program is called, with four options before the words. */
const NOTE_PROGRAM = '#!/bin/sh\nshift 4\nprintf "%s | %s\\n" "$1" "$2" >> "$HOME/notes.txt"\n';

/** Everything that tells of work: two windows, one as wide as a phone, notifications, and a chat on another platform. */
export class Places {
  windows: Page[] = [];
  workspaceId = '';
  readonly #home = makeTestHome();
  /**
   * Filled by start and run by end, in the order in which they were added.
   */
  readonly #closing: (() => Promise<void>)[] = [];
  #app!: TestApplication;
  #env: Record<string, string> = {};
  #phone!: Awaited<ReturnType<typeof startFakeTelegram>>;

  async start(respond: Responder): Promise<void> {
    const model = await startFakeAnthropic(respond);
    this.#phone = await startFakeTelegram();
    // Registered before the application starts, so that end closes both fakes even when that start
    // fails.
    this.#closing.push(
      () => model.close(),
      () => this.#phone.close(),
    );
    const programs = join(this.#home.path, 'programs');
    mkdirSync(programs);
    writeFileSync(join(programs, 'notify-send'), NOTE_PROGRAM);
    chmodSync(join(programs, 'notify-send'), 0o755);
    // hears reads this file, which has to exist before the first notification comes.
    writeFileSync(join(this.#home.path, 'notes.txt'), '');
    const VELTO_MESSAGING_ENDPOINTS = JSON.stringify({ telegram: this.#phone.endpoint });
    // The folder comes first in PATH, so that this notify-send is found before the system's.
    this.#env = { PATH: `${programs}:${this.#home.env.PATH}`, VELTO_MESSAGING_ENDPOINTS };
    await seedConnection(this.#home, model.url);
    await this.#open();
    await this.windows[0]!.getByRole('button', { name: /^Experience level/ }).click();
    await this.windows[0]!.getByRole('menuitemradio').last().click();
    await this.call('saveTelegramToken', FAKE_TELEGRAM_TOKEN);
  }

  call<T>(method: string, ...args: unknown[]): Promise<T> {
    // The arguments travel as JSON inside the evaluated text: call('x', 'a', 1) runs
    // desktopAPI.x(...["a",1]). An undefined argument therefore arrives as null.
    return this.windows[0]!.evaluate<T>(`desktopAPI.${method}(...${JSON.stringify(args)})`);
  }

  /** For what is asked of a workspace. */
  here<T>(method: string, ...args: unknown[]): Promise<T> {
    return this.call<T>(method, this.workspaceId, ...args);
  }

  async go(route: string): Promise<void> {
    // The route is put between single quotes as it is, so it must not contain one.
    const event = `new CustomEvent('velto-agent-navigate', { detail: { route: '${route}' } })`;
    await Promise.all(this.windows.map((window) => window.evaluate(`dispatchEvent(${event})`)));
  }

  /** Waits until both windows read the same. */
  async agree(what: string, expected: string, read: (window: Page) => Promise<string>): Promise<void> {
    await settle(async () => {
      // A failed read counts as what that window said: it is tried again, and the error's text
      // shows in the message if it lasts.
      const told = await Promise.all(this.windows.map((window) => read(window).catch((error: Error) => error.message)));
      return told.some((text) => text !== expected) && `${what}: ${JSON.stringify(told)} instead of "${expected}"`;
    });
  }

  async pair(sessionId: string): Promise<void> {
    const { code } = await this.call<{ code: string }>('generateMessagingPairingCode', sessionId, 'telegram');
    this.#phone.say(PERSON, `/pair ${code}`);
    // Returns only once the chat has confirmed, so that what is written next comes from a paired
    // person.
    await this.hears('phone', 'Paired');
  }

  write = (text: string) => this.#phone.say(PERSON, text);

  /** Waits until the last thing that was told there has these words. */
  async hears(place: 'phone' | 'notes', words: string): Promise<void> {
    const told = () =>
      place === 'phone'
        ? this.#phone.received(PERSON).map(({ text }) => text)
        : readFileSync(join(this.#home.path, 'notes.txt'), 'utf8').trim().split('\n');
    // Earlier entries don't count: after the notes "A | done" and "B | asks", waiting for "done"
    // goes on. Nothing received yet is a fault too.
    await settle(() => !told().at(-1)?.includes(words) && `The ${place}: ${JSON.stringify(told())}, not "${words}"`);
  }

  async crash(): Promise<void> {
    // Starts again in the same home and environment. The windows are replaced, so pages taken from
    // the list before belong to the killed process.
    await this.#app.kill();
    await this.#open();
  }

  async end(): Promise<void> {
    // There is no application yet if start failed early. The home goes last, after all that was
    // started with it.
    await this.#app?.quit();
    for (const close of this.#closing) await close();
    this.#home.dispose();
  }

  async #open(): Promise<void> {
    this.#app = await startApplication(this.#home, this.#env);
    const first = await this.#app.window();
    await first.getByRole('navigation').waitFor();
    // A restarted application may bring its second window back by itself, so one is opened only if
    // it is missing.
    if (this.#app.windows().length < 2) await first.evaluate('desktopAPI.menuNewWindow()');
    // Has to be set before the workspaces are asked for, since call goes through the first window.
    this.windows = [first, await this.#app.window(1)];
    await this.windows[1]!.setViewportSize({ width: 390, height: 780 });
    const [workspace] = await this.call<{ id: string }[]>('getWorkspaces');
    this.workspaceId = workspace!.id;
    // Nobody looks, so that all is notified. A driver lends every window the focus.
    const lookAway = "document.hasFocus = () => false; dispatchEvent(new Event('blur'))";
    await Promise.all(this.windows.map((window) => window.evaluate(lookAway)));
  }
}
