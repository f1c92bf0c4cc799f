import type { Page } from '../shell/types.ts';
import type { InputType } from './pane-world.ts';

/** In which a window or dialog that a page opens comes to the front. */
const OPENING_MS = 500;
const RAISE_MS = 25;

/** Who has the keys: a page that opens something, or a window of the application that the user is in. */
export class PaneFocus {
  readonly #findUsersWindow: () => Page | null;
  /** Keys that a command sends make a page believe that it has the focus. */
  #isFeigned = false;
  #usersInputAt = 0;
  #raisesLeft = 0;

  constructor(findUsersWindow: () => Page | null) {
    this.#findUsersWindow = findUsersWindow;
  }

  /** Whether a page that believes so, or doesn't, really has the focus. */
  isReal(hasFocus: boolean): boolean {
    this.#isFeigned &&= hasFocus;
    return hasFocus && !this.#isFeigned;
  }

  expectKeys(isInFront: boolean): void {
    this.#isFeigned = !isInFront;
  }

  noteRaised(): void {
    this.#isFeigned = false;
  }

  /** Answers whether it was the user. */
  noteInput(type: InputType, isCommandRunning: boolean): boolean {
    // Commands press nothing behind another window but by script.
    if (type === 'pointerdown') this.#isFeigned = false;
    const isUsers = type === 'pointerdown' || !isCommandRunning;
    if (isUsers) this.#usersInputAt = Date.now();
    return isUsers;
  }

  /** What a page opens comes to the front, and the next letters of who writes elsewhere would press it. */
  keepUsersWindow(): void {
    // The window that a press there has left may not have told so yet.
    if (Date.now() - this.#usersInputAt < OPENING_MS) return;
    const window = this.#findUsersWindow();
    const isKept = this.#raisesLeft > 0;
    // The second of two dialogs finds the focus where the first has taken it.
    if (window || isKept) this.#raisesLeft = OPENING_MS / RAISE_MS;
    if (!window || isKept) return;
    const timer = setInterval(() => {
      window.focus();
      if (--this.#raisesLeft === 0) clearInterval(timer);
    }, RAISE_MS).unref();
  }
}
