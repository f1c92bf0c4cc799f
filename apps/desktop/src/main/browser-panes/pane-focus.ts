import type { Page } from '../shell/types.ts';
import type { InputType } from './pane-world.ts';

/** In which a window or dialog that a page opens comes to the front. */
const OPENING_MS = 500;
/** Later the user may have turned to the page, and a press in a frame of another site is not told. */
const COMMAND_MS = 2000;

/** Who has the keys while an agent works in a page: the page, or a window of the application that the user is in. */
export class PaneFocus {
  readonly #findUsersWindow: () => Page | null;
  /** When the last command began. */
  #usersWindow: Page | null = null;
  #commandAt = 0;
  /** Keys that a command sends make a page believe that it has the focus. */
  #isFeigned = false;

  constructor(findUsersWindow: () => Page | null) {
    this.#findUsersWindow = findUsersWindow;
  }

  /** Whether a page that believes so, or doesn't, really has the focus. */
  isReal(hasFocus: boolean): boolean {
    this.#isFeigned &&= hasFocus;
    return hasFocus && !this.#isFeigned;
  }

  beginCommand(): void {
    this.#usersWindow = this.#findUsersWindow();
    this.#commandAt = Date.now();
  }

  expectKeys(isInFront: boolean): void {
    this.#isFeigned = !isInFront;
  }

  noteRaised(): void {
    this.#isFeigned = false;
  }

  noteInput(type: InputType, isCommandRunning: boolean): void {
    // Commands press nothing behind another window but by script, so this is the user.
    if (type === 'pointerdown') this.#isFeigned = false;
    if (type === 'pointerdown' || !isCommandRunning) this.#usersWindow = null;
  }

  /** What a command makes the page open comes to the front, and the next letters of who writes would press it. */
  keepUsersWindow(): void {
    const isFromCommand = Date.now() - this.#commandAt < COMMAND_MS;
    const window = this.#findUsersWindow() ?? (isFromCommand ? this.#usersWindow : null);
    if (!window) return;
    const timer = setInterval(() => window.focus(), OPENING_MS / 10).unref();
    setTimeout(() => clearInterval(timer), OPENING_MS).unref();
  }
}
