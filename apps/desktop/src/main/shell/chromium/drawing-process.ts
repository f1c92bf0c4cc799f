import { setTimeout as delay } from 'node:timers/promises';

const LOOK_MS = 200;
/** A busy machine leaves it little; without frames to draw it does nothing at all. */
const LEAST_WORK_S = 0.005;
/**
 * After three ends the browser gives its graphics card up, or itself where it has none. It forgives them one by one, an
 * hour after the last.
 */
const MOST_ENDS = 2;
const FORGIVEN_MS = 2 * 60 * 60 * 1000;
/** Several windows can ask for the same end, and the next process needs a moment to begin. */
const APART_MS = 4000;

interface ProcessInfo {
  type: string;
  /** In seconds. */
  cpuTime: number;
}

/** The one process that draws all windows of a browser. */
export class DrawingProcess {
  readonly #send: (method: string) => Promise<unknown>;
  #ends: number[] = [];

  constructor(send: (method: string) => Promise<unknown>) {
    this.#send = send;
  }

  async isBusy(): Promise<boolean> {
    const before = await this.#worked();
    await delay(LOOK_MS);
    return (await this.#worked()) - before > LEAST_WORK_S;
  }

  /** The browser begins another at once. Answers whether that one may be ended too. */
  end(): boolean {
    const now = Date.now();
    this.#ends = this.#ends.filter((time) => time > now - FORGIVEN_MS);
    if (this.#ends.length < MOST_ENDS && now - (this.#ends.at(-1) ?? 0) > APART_MS) {
      this.#ends.push(now);
      // The process has no time left to answer.
      this.#send('Browser.crashGpuProcess').catch(() => {});
    }
    return this.#ends.length < MOST_ENDS;
  }

  async #worked(): Promise<number> {
    const { processInfo } = (await this.#send('SystemInfo.getProcessInfo')) as { processInfo: ProcessInfo[] };
    return processInfo.find(({ type }) => type === 'GPU')?.cpuTime ?? 0;
  }
}
