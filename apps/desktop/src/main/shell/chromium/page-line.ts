/*
 * Builds the script that runs in a page and carries messages between that page and the shell. What
 * the page says comes in through `receive`, which passes it to the handler of its channel or, for
 * a notice, to the constructor's callback. Answers and news go back through `tell`, which
 * evaluates a call in the page and does nothing before `attach` or after `detach`. Frames get the
 * key script separately, and one of them can supply the doorkeeper that watches keys.
 */
import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '@velto/shared/utils/message-of';
import type { Bounds, MessageHandler, Shortcut, Unsubscribe } from '../types.ts';
import type { Target } from './browser.ts';
import type { CdpEvent } from './cdp-connection.ts';
import { Doorkeeper } from './doorkeeper.ts';

/** What the page script tells the shell. */
export type PageNotice =
  | { kind: 'started'; dark: boolean; workArea: Bounds }
  | { kind: 'shortcut'; shortcut: Shortcut | 'close' }
  | { kind: 'dark'; dark: boolean }
  | { kind: 'state'; focused: boolean; isWriting: boolean }
  | { kind: 'leave'; url: string; how: 'navigation' | 'new-window' };

/**
 * Kinds with an `id` are answered under it. A 'send' gets no answer, and its failure goes to
 * `#report`.
 */
type PageMessage =
  | PageNotice
  | { kind: 'send'; channel: string; args: unknown[] }
  | { kind: 'invoke'; id: number; channel: string; args: unknown[] }
  | { kind: 'file-paths'; id: number; list: number; count: number };

/**
 * Without `export default ` the text is a function expression, which can be put in parentheses and
 * called, or passed as an argument.
 */
const readScript = (name: string) =>
  readFileSync(join(import.meta.dirname, name), 'utf8').replace('export default ', '');
const pageScript = readScript('page-script.js');
const keyScript = readScript('key-script.js');
const writerScript = readScript('writer-script.js');

/**
 * The line between one page and the main process. Every frame of the page can reach the browser's binding, so a
 * message counts only with the secret that the top document's script got.
 */
export class PageLine {
  /**
   * Names the receiving function in the page, and is also the window name by which
   * `#takeDoorkeeper` knows its frame.
   */
  readonly #name = `velto${randomBytes(8).toString('hex')}`;
  readonly #secret = randomBytes(16).toString('hex');
  readonly #handlers = new Map<string, MessageHandler>();
  readonly #onNotice: (notice: PageNotice) => void;
  readonly #report: (error: unknown) => void;
  #target: Target | null = null;
  #doorkeeper: Doorkeeper | undefined;
  /**
   * Remembered for a doorkeeper that comes later than the last `watchKeys`.
   */
  #hasKeys = false;

  constructor(onNotice: (notice: PageNotice) => void, report: (error: unknown) => void) {
    this.#onNotice = onNotice;
    this.#report = report;
  }

  /** Part of the set-up burst of a new target. */
  attach(target: Target): void {
    this.#target = target;
    for (const [method, params] of [['Runtime.enable'], ['Runtime.addBinding', { name: this.#bindingName }]] as const) {
      target.send(method, params).catch(() => {});
    }
  }

  /**
   * A previewed page keeps its keys and clicks to itself, so the browser would answer them. The script runs in a world
   * of its own: there it also runs where scripts are forbidden, and the frame's scripts can't reach it.
   */
  takeKeysInFrames(target: Target): void {
    const [worldName, name] = [`${this.#name}Frame`, `${this.#name}FrameCall`];
    const notice = `JSON.stringify({ secret: '${this.#secret}', kind: 'shortcut', shortcut })`;
    const takeKeys = `(${keyScript})(${process.platform === 'darwin'}, (shortcut) => ${name}(${notice}))`;
    // The top document is left out, since `script` already hands it the key script and a key would
    // count twice.
    const source = `if (window !== top) ${takeKeys}`;
    for (const [method, params] of [
      ['Page.enable'],
      ['Runtime.enable'],
      ['Runtime.addBinding', { name, executionContextName: worldName }],
      ['Page.addScriptToEvaluateOnNewDocument', { source, worldName, runImmediately: true }],
    ] as const) {
      target.send(method, params).catch(() => {});
    }
    // Calls `takeKeysInFrames` again for the adopted frame, so frames nested deeper are reached as
    // well.
    const adopt = (frame: Target) => {
      this.takeKeysInFrames(frame);
      void this.#takeDoorkeeper(frame);
      return {
        event: ({ method, params }: CdpEvent) => {
          // The frame's notice carries the same secret, so it passes the same check as the page's
          // own messages.
          if (method === 'Runtime.bindingCalled') this.receive(params['payload'] as string);
          // Asked again after each load, as the frame may not have had its name or document at the
          // first try.
          if (method === 'Page.loadEventFired') void this.#takeDoorkeeper(frame);
        },
        detached: () => {},
      };
    };
    target.adoptParts(adopt, ['iframe']);
  }

  async #takeDoorkeeper(frame: Target): Promise<void> {
    const page = this.#target;
    if (!page) return;
    try {
      // In a document the bare expression `name` is `window.name`.
      const { result } = (await frame.send('Runtime.evaluate', { expression: 'name' })) as {
        result: { value: unknown };
      };
      if (result.value !== this.#name) return;
      const doorkeeper = new Doorkeeper(frame, page, this.#telling({ kind: 'takeKeysBack' }));
      // The new one must have begun before it replaces the old. If this fails, the former
      // doorkeeper stays in charge.
      await doorkeeper.begin();
      this.#doorkeeper?.watch(false);
      this.#doorkeeper = doorkeeper;
      // Brings the new doorkeeper up to the state that the old one had.
      this.watchKeys(this.#hasKeys);
      this.tell({ kind: 'kept' });
    } catch {
      // The page is asked itself.
    }
  }

  /** So that the one which closes the window works also while its page hangs. */
  watchKeys(hasKeys: boolean): void {
    this.#hasKeys = hasKeys;
    this.#doorkeeper?.watch(hasKeys);
  }

  detach(): void {
    this.#target = null;
    this.#doorkeeper?.watch(false);
    this.#doorkeeper = undefined;
  }

  /** The text that runs before every document of the page. */
  script(origin: string, isConfined: boolean, bridge: string | undefined): string {
    // Goes into the script as JSON, so quotes in `origin` can't break the text.
    const settings = {
      origin,
      isConfined,
      binding: this.#bindingName,
      receiver: this.#name,
      secret: this.#secret,
      mac: process.platform === 'darwin',
    };
    return `(${pageScript})(${JSON.stringify(settings)}, ${bridge ?? 'null'}, ${keyScript}, ${writerScript})`;
  }

  handle(channel: string, handler: MessageHandler): Unsubscribe {
    this.#handlers.set(channel, handler);
    return () => {
      // A late unsubscribe must not remove a handler that has since taken over the channel.
      if (this.#handlers.get(channel) === handler) this.#handlers.delete(channel);
    };
  }

  /** An expression that opens a window from this page, with the browser's own function. */
  openExpression(url: string, features: string): string {
    const call = this.#telling({ kind: 'open', url, features });
    const plain = `void open(${JSON.stringify(url)}, '_blank', ${JSON.stringify(features)})`;
    // `typeof` doesn't throw for a name that isn't defined, so a document without the page script
    // falls back to plain `open`.
    return `typeof ${this.#name} === 'function' ? ${call} : ${plain}`;
  }

  tell(message: { kind: string; [key: string]: unknown }): void {
    this.#target?.send('Runtime.evaluate', { expression: this.#telling(message), silent: true }).catch(() => {});
  }

  receive(payload: string): void {
    // A foreign frame can send any text.
    if (!payload.includes(this.#secret)) return;
    // The test above only spares parsing of foreign text. The secret could stand anywhere in it,
    // so the field itself is compared, and is taken off before the message goes on.
    const { secret, ...message } = JSON.parse(payload) as PageMessage & { secret: string };
    if (secret !== this.#secret) return;
    if (message.kind === 'send') this.#call(message.channel, message.args).catch(this.#report);
    else if (message.kind === 'invoke') this.#answer(message.id, this.#call(message.channel, message.args));
    else if (message.kind === 'file-paths') this.#answer(message.id, this.#filePaths(message.list, message.count));
    else this.#onNotice(message);
  }

  /**
   * Gives an expression such as `name({"kind":"kept"})`, with the line's random name in front.
   */
  #telling = (message: object): string => `${this.#name}(${JSON.stringify(message)})`;

  get #bindingName(): string {
    return `${this.#name}Call`;
  }

  /**
   * Being async, it turns a missing handler or one that throws at once into a rejection, which
   * `receive` can report or answer.
   */
  async #call(channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`Nothing answers "${channel}"`);
    return await handler(...args);
  }

  /**
   * Never rejects because of `work`: a failure is sent as `error` text, so the page's call doesn't
   * wait forever.
   */
  async #answer(id: number, work: Promise<unknown>): Promise<void> {
    const answer = await work.then(
      (result) => ({ result }),
      (error: unknown) => ({ error: messageOf(error) }),
    );
    this.tell({ kind: 'answer', id, ...answer });
  }

  /**
   * Keeps the order and length of the list: of three files whose second has no path, the answer is
   * a path, null and a path.
   */
  #filePaths(list: number, count: number): Promise<(string | null)[]> {
    return Promise.all(Array.from({ length: count }, (_, index) => this.#filePath(list, index)));
  }

  async #filePath(list: number, index: number): Promise<string | null> {
    const target = this.#target;
    if (!target) return null;
    const expression = this.#telling({ kind: 'file', id: list, index });
    // Without `returnByValue` the browser answers an object with a handle, which `DOM.getFileInfo`
    // needs. A failure here, unlike one below, fails the whole list.
    const { result } = (await target.send('Runtime.evaluate', { expression })) as { result: { objectId?: string } };
    if (!result.objectId) return null;
    try {
      const { path } = (await target.send('DOM.getFileInfo', { objectId: result.objectId })) as { path: string };
      return path || null;
    } catch {
      return null;
    } finally {
      // The handle would otherwise keep the object alive in the page.
      target.send('Runtime.releaseObject', { objectId: result.objectId }).catch(() => {});
    }
  }
}
