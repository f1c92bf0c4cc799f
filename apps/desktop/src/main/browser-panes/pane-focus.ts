import type { Page } from '../shell/types.ts';
import type { InputType } from './pane-world.ts';

/** In which a window or dialog that a page opens comes to the front. */
const OPENING_MS = 500;
const BETWEEN_KEYS_MS = 1000;
const RAISE_MS = 25;
const LONGEST_MS = 1000;
/** In which a page may open something because of a command or another dialog. */
const AFTERMATH_MS = 5000;

/** Who has the keys: a page that opens something, or a window of the application that the user is in. */
export class PaneFocus {
  readonly #findUsersWindow: () => Page | null;
  /** Keys that a command sends make a page believe that it has the focus. */
  #isFeigned = false;
  #usersInputAt = 0;
  #actedAt = 0;
  #kept: Page | null = null;
  #keptSince = 0;
  #restsUntil = 0;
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

  /** Whether the user is at work in this page. */
  get isUsers(): boolean {
    return Date.now() - this.#usersInputAt < BETWEEN_KEYS_MS;
  }

  /** Whether what has just taken the keys may be this page's doing. */
  get hasActed(): boolean {
    return Date.now() - this.#actedAt < AFTERMATH_MS;
  }

  noteAct(): void {
    this.#actedAt = Date.now();
  }

  /** What a page opens comes to the front, and the next letters of who writes elsewhere would press it. */
  keepUsersWindow(): void {
    this.noteAct();
    // The window that a press there has left may not have told so yet.
    if (Date.now() - this.#usersInputAt < OPENING_MS) return;
    const now = Date.now();
    if (!this.#kept) this.#keptSince = now;
    // A page that asks without end must not keep who is leaving for another program.
    if (now - this.#keptSince > LONGEST_MS) this.#restsUntil = now + AFTERMATH_MS;
    if (now < this.#restsUntil) return;
    // The second of two dialogs finds the focus where the first has taken it.
    const window = this.#findUsersWindow() ?? this.#kept;
    if (window) this.#keep(window);
  }

  /** Who is in the middle of a word is not leaving. */
  keepWriter(window: Page): void {
    this.#keptSince = Date.now();
    this.#restsUntil = 0;
    this.#keep(window);
  }

  #keep(window: Page): void {
    const isKept = this.#kept !== null;
    this.#kept = window;
    this.#raisesLeft = OPENING_MS / RAISE_MS;
    window.focus();
    if (isKept) return;
    const timer = setInterval(() => {
      this.#kept?.focus();
      if (--this.#raisesLeft > 0) return;
      clearInterval(timer);
      this.#kept = null;
    }, RAISE_MS).unref();
  }
}
