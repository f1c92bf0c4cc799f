import { setTimeout as delay } from 'node:timers/promises';
import type { DriverLine } from '../types.ts';
import { BrowserProcess } from './browser-process.ts';
import { CdpConnection, type CdpEvent } from './cdp-connection.ts';

/** One page of the browser, as the debugging protocol sees it. */
export interface Target {
  readonly id: string;
  readonly type: string;
  readonly openerId?: string;
  driverLine(): Promise<DriverLine>;
  send(method: string, params?: object): Promise<unknown>;
  /**
   * A frame that runs in a process of its own is a target of its own, and so is a worker. Each waits for the commands
   * that are sent before `adopt` returns, if it `mustWait`.
   */
  adoptParts(adopt: Adopt, types: string[], mustWait?: boolean): void;
}

/** Takes over a new target; it must send its set-up commands before it returns. */
export type Adopt = (target: Target) => TargetListener;

export interface TargetListener {
  event(event: CdpEvent): void;
  detached(): void;
}

interface BrowserOptions {
  executable: string;
  flags: string[];
  /** Started with these flags already; it is the first attempt. */
  running?: BrowserProcess;
  /** How to make the first window of a browser that starts without one. */
  firstTarget?: object;
  /** Pages open windows by themselves, so one with an opener is never the one that was asked for. */
  hasPopups: boolean;
  onFirstTarget: Adopt;
  /** A page target that nobody here asked for. */
  onUnexpectedTarget(target: Target): TargetListener | null;
  /** A worker that several pages may share. */
  onWorker?: Adopt;
  onEvent?(event: CdpEvent): void;
  onExit(): void;
}

interface AttachedEvent {
  sessionId: string;
  waitingForDebugger: boolean;
  targetInfo: { targetId: string; type: string; url: string; openerId?: string };
}

const START_ATTEMPTS = 15;
const START_TIMEOUT = 30_000;
/** A busy machine takes seconds for it. */
const END_TIMEOUT = 20_000;

/** A running browser: its process, its connection and its page targets. */
export class Browser {
  readonly #options: BrowserOptions;
  readonly #listeners = new Map<string, TargetListener>();
  readonly #partAdopters = new Map<string, Adopt>();
  readonly #expected: Adopt[] = [];
  readonly #process: BrowserProcess;
  #spawnError: Error | undefined;
  #connection: CdpConnection | undefined;
  #exited: Promise<void> = Promise.resolve();

  private constructor(options: BrowserOptions, running?: BrowserProcess) {
    this.#options = options;
    this.#process = running ?? new BrowserProcess(options.executable, options.flags);
  }

  static async start(options: BrowserOptions): Promise<Browser> {
    for (let attempt = 1; ; attempt++) {
      const browser = new Browser(options, attempt === 1 ? options.running : undefined);
      if (await browser.#connect()) return browser;
      if (browser.#spawnError) throw new Error(`The browser could not be started: ${browser.#spawnError.message}`);
      // A browser that is still ending holds the profile and swallows the start of the next one.
      if (attempt === START_ATTEMPTS) throw new Error(`The browser did not start.\n${browser.#process.lastComplaints}`);
      await delay(200);
    }
  }

  send(method: string, params?: object): Promise<unknown> {
    return this.#connection?.send(method, params) ?? Promise.reject(new Error('The browser is not running'));
  }

  /** The next page target that appears goes to `adopt`. */
  expectTarget(adopt: Adopt): () => void {
    this.#expected.push(adopt);
    return () => {
      const index = this.#expected.indexOf(adopt);
      if (index >= 0) this.#expected.splice(index, 1);
    };
  }

  /** Ends the browser in its own order: only then is all that pages have stored on the disk. */
  async close(): Promise<void> {
    this.send('Browser.close').catch(() => {});
    const ended = await Promise.race([this.#exited.then(() => true), delay(END_TIMEOUT, false, { ref: false })]);
    if (!ended) this.#process.kill();
    await this.#exited;
  }

  #connect(): Promise<boolean> {
    const { commands, events, ended } = this.#process;
    this.#connection = new CdpConnection(commands, events, (event) => this.#receive(event));

    return new Promise((resolve) => {
      let started = false;
      const timer = setTimeout(() => this.#process.kill(), START_TIMEOUT);
      this.expectTarget((target) => {
        started = true;
        clearTimeout(timer);
        resolve(true);
        return this.#options.onFirstTarget(target);
      });
      this.#exited = ended.then((error) => {
        clearTimeout(timer);
        this.#spawnError = error;
        this.#connection?.close();
        if (started) this.#options.onExit();
        else resolve(false);
      });
      const autoAttach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
      this.send('Target.setAutoAttach', autoAttach).catch(() => {});
      const { firstTarget } = this.#options;
      if (firstTarget) this.send('Target.createTarget', firstTarget).catch(() => {});
    });
  }

  #receive(event: CdpEvent): void {
    const adoptPart = event.method.startsWith('Target.') ? this.#partAdopters.get(event.sessionId ?? '') : undefined;
    if (event.sessionId && !adoptPart) return this.#listeners.get(event.sessionId)?.event(event);
    if (event.method === 'Target.attachedToTarget')
      return this.#attached(event.params as unknown as AttachedEvent, adoptPart);
    if (event.method === 'Target.detachedFromTarget') {
      const sessionId = event.params['sessionId'] as string;
      const listener = this.#listeners.get(sessionId);
      this.#listeners.delete(sessionId);
      this.#partAdopters.delete(sessionId);
      return listener?.detached();
    }
    this.#options.onEvent?.(event);
  }

  /** Everything goes out in one burst: a page that waits for the debugger answers nothing before it resumes. */
  #attached({ sessionId, targetInfo }: AttachedEvent, adoptPart?: Adopt): void {
    const target = this.#targetOf(sessionId, targetInfo);
    if (adoptPart) this.#listeners.set(sessionId, adoptPart(target));
    else if (targetInfo.type === 'page' && !targetInfo.url.startsWith('devtools:')) {
      const adopt = this.#options.hasPopups && target.openerId ? undefined : this.#expected.shift();
      const listener = adopt ? adopt(target) : this.#options.onUnexpectedTarget(target);
      if (listener) this.#listeners.set(sessionId, listener);
    } else if (targetInfo.type.endsWith('worker') && this.#options.onWorker) {
      this.#listeners.set(sessionId, this.#options.onWorker(target));
    }
    target.send('Runtime.runIfWaitingForDebugger').catch(() => {});
  }

  #targetOf(sessionId: string, { targetId: id, type, openerId }: AttachedEvent['targetInfo']): Target {
    const send = (method: string, params?: object) => this.#connection!.send(method, params, sessionId);
    const adoptParts = (adopt: Adopt, types: string[], mustWait = false) => {
      this.#partAdopters.set(sessionId, adopt);
      const filter = types.map((one) => ({ type: one }));
      const parts = { autoAttach: true, waitForDebuggerOnStart: mustWait, flatten: true, filter };
      send('Target.setAutoAttach', parts).catch(() => {});
    };
    return { id, type, openerId, send, adoptParts, driverLine: () => this.#connection!.driverLine() };
  }
}
