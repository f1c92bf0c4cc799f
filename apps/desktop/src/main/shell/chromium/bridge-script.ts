import type { Target } from './browser.ts';

interface Registered {
  identifier: string;
}

/** The script that runs before each document of a page. Its text holds addresses and tokens that can change. */
export class BridgeScript {
  readonly #source: () => string;
  #target: Target | null = null;
  #script: Promise<Registered> | null = null;

  constructor(source: () => string) {
    this.#source = source;
  }

  /** Part of the set-up burst of a new target; into a document that has begun already it comes at once. */
  attach(target: Target, runImmediately = false): void {
    this.#target = target;
    const words = { source: this.#source(), runImmediately };
    this.#script = target.send('Page.addScriptToEvaluateOnNewDocument', words) as Promise<Registered>;
    this.#script.catch(() => {});
  }

  /** A load in another process would overtake a script that is still on its way. */
  async arrived(): Promise<void> {
    await this.#script?.catch(() => {});
  }

  async refresh(target: Target): Promise<void> {
    const previous = this.#script;
    // First, so that of two calls at once each removes what it replaced.
    this.attach(target);
    const old = await previous?.catch(() => null);
    if (old && target === this.#target) await target.send('Page.removeScriptToEvaluateOnNewDocument', old);
  }
}
