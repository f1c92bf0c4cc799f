import { type ChildProcess, spawn } from 'node:child_process';

const helperCommand: Record<string, string[]> = {
  darwin: ['caffeinate', '-d', 'cat'],
  linux: ['systemd-inhibit', '--what=idle', '--who=Velto', '--why=An agent is working', 'cat'],
};

/**
 * Keeps the display from sleeping for as long as a helper program runs. The helper reads from our pipe, so it ends
 * with this process even when nobody ends it.
 */
export class KeepAwake {
  readonly #onFailed: () => void;
  #helper: ChildProcess | null = null;

  /** `onFailed`: the system has no such helper, or refused it. */
  constructor(onFailed: () => void) {
    this.#onFailed = onFailed;
  }

  set(on: boolean): void {
    if (!on) {
      const helper = this.#helper;
      this.#helper = null;
      helper?.stdin?.end();
      return;
    }
    if (this.#helper) return;
    const [program, ...args] = helperCommand[process.platform] ?? [];
    if (!program) return this.#onFailed();
    const helper = spawn(program, args, { stdio: ['pipe', 'ignore', 'ignore'] });
    this.#helper = helper;
    const failed = () => {
      if (this.#helper !== helper) return;
      this.#helper = null;
      this.#onFailed();
    };
    helper.on('error', failed);
    helper.on('exit', failed);
  }
}
