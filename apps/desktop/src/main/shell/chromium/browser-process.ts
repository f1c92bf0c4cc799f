import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import type { SendOn } from '../page-server.ts';
import type { OpenPageOptions } from '../types.ts';

const KEPT_COMPLAINTS = 20;

/** The browser's program. It may run for a while before anybody talks to it: its pipes keep what it says. */
export class BrowserProcess {
  /** With the error, if the program could not be started at all. */
  readonly ended: Promise<Error | undefined>;
  readonly commands: Writable;
  readonly events: Readable;
  readonly #child: ChildProcess;
  readonly #complaints: string[] = [];

  constructor(executable: string, flags: string[], env?: NodeJS.ProcessEnv) {
    const child = spawn(executable, flags, {
      env,
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // In a process group of its own: Ctrl+C in a terminal would end it before the windows are saved. It still ends
      // with this process, when its pipe closes.
      detached: process.platform !== 'win32',
    });
    this.#child = child;
    this.commands = child.stdio[3] as Writable;
    this.events = child.stdio[4] as Readable;
    // A broken pipe shows as the program's end.
    for (const pipe of child.stdio) pipe?.on('error', () => {});
    child.stderr?.on('data', (text: Buffer) => {
      this.#complaints.push(text.toString());
      if (this.#complaints.length > KEPT_COMPLAINTS) this.#complaints.shift();
    });
    this.ended = new Promise((resolve) => {
      child.once('exit', () => resolve(undefined));
      child.once('error', resolve);
    });
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  get lastComplaints(): string {
    return this.#complaints.join('').trim();
  }

  kill(): void {
    this.#child.kill('SIGKILL');
  }
}

/** A browser that was started before the code that drives it was loaded. */
export interface EarlyBrowser {
  process: BrowserProcess;
  firstWindow: OpenPageOptions['bounds'] | undefined;
  /** The page that it starts with. */
  url: string;
  /** Completes when it has begun to load that. */
  started: Promise<SendOn>;
  hasStarted(): void;
}
