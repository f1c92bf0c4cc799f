import { setTimeout as delay } from 'node:timers/promises';
import type { Target } from './browser.ts';

const LOOK_MS = 3000;
/** While nobody touches the page: each look wakes two processes. */
const REST_MS = 12_000;
/** Earlier, and a page that is only slow would lose the focus: what is being renamed or chosen in it would close. */
const SILENCE_MS = 5000;

interface Key {
  key: string;
  code: string;
  keyCode: number;
  shiftKey: boolean;
}

/** Only a document that somebody has touched is asked before it closes. It may be told this twice. */
const STAND_AT_DOOR = `
  onbeforeunload = (event) => event.preventDefault();
  onkeydown = ({ key, code, keyCode, shiftKey, ctrlKey, metaKey }) => {
    const isCommand = ctrlKey || metaKey || /^F\\d/.test(key);
    if (!isCommand) written.push({ key, code, keyCode, shiftKey });
  };
  globalThis.written = [];`;

/**
 * A frame in a process of its own, which stands in for its page while that is busy. The browser waits without end for
 * the answer of each document that wants to be asked before a window closes, and for the one that has the focus to take
 * a key: so the frame is asked instead of the page, and gets the keys while the page answers nothing.
 */
export class Doorkeeper {
  readonly #frame: Target;
  readonly #page: Target;
  /** In the page's own script. */
  readonly #takeBack: string;
  #timer: NodeJS.Timeout | undefined;
  #isWatching = false;
  #isLooking = false;

  constructor(frame: Target, page: Target, takeBack: string) {
    this.#frame = frame;
    this.#page = page;
    this.#takeBack = takeBack;
  }

  async begin(): Promise<void> {
    await this.#run(STAND_AT_DOOR);
  }

  /** While the window has the keys. */
  watch(isOn: boolean): void {
    clearTimeout(this.#timer);
    this.#isWatching = isOn;
    if (isOn && !this.#isLooking) this.#lookIn(LOOK_MS);
  }

  #lookIn(ms: number): void {
    const look = async () => {
      const isTouched = await this.#look();
      if (this.#isWatching) this.#lookIn(isTouched ? LOOK_MS : REST_MS);
    };
    this.#timer = setTimeout(() => void look().catch(() => this.watch(false)), ms).unref();
  }

  /** Answers whether somebody has just pressed a key or a button in the page. */
  async #look(): Promise<boolean> {
    this.#isLooking = true;
    try {
      const expression = 'navigator.userActivation.isActive';
      const answered = this.#page.send('Runtime.evaluate', { expression });
      const answer = await Promise.race([answered, delay(SILENCE_MS, null, { ref: false })]);
      if (answer) return (answer as { result: { value: boolean } }).result.value;
      await this.#run('focus()');
      await answered;
      await this.#page.send('Runtime.evaluate', { expression: this.#takeBack });
      for (const key of (await this.#run('written.splice(0)')) as Key[]) await this.#handOver(key);
      return true;
    } finally {
      this.#isLooking = false;
    }
  }

  async #handOver({ key, code, keyCode, shiftKey }: Key): Promise<void> {
    const text = key === 'Enter' ? '\r' : key;
    const event = { key, code, windowsVirtualKeyCode: keyCode, modifiers: shiftKey ? 8 : 0 };
    const isText = [...text].length === 1;
    await this.#page.send('Input.dispatchKeyEvent', {
      type: isText ? 'keyDown' : 'rawKeyDown',
      ...event,
      ...(isText && { text }),
    });
    await this.#page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
  }

  async #run(expression: string): Promise<unknown> {
    const options = { expression, userGesture: true, returnByValue: true };
    return ((await this.#frame.send('Runtime.evaluate', options)) as { result: { value?: unknown } }).result.value;
  }
}
