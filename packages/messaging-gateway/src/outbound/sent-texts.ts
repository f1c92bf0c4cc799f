import { RecentMap } from '../recent-map.ts';

/** An answer asks at its end. */
const MAX_QUOTE = 1000;

const endOf = (text: string): string => (text.length > MAX_QUOTE ? `…${text.slice(-MAX_QUOTE).toWellFormed()}` : text);

/** What our messages in one chat say. A "yes" to an earlier one must not pass for a yes to the last. */
export class SentTexts {
  readonly #byMessage = new RecentMap<{ text: string; turn: object }>();
  #turn = {};
  #askingTurn?: object;

  /** The agent's turn, whose messages belong together. */
  get turn(): object {
    return this.#turn;
  }

  beginTurn(): void {
    this.#turn = {};
  }

  /** What was asked last can be answered until the user writes, also when the agent goes on by itself. */
  setAsking(isAsking: boolean): void {
    this.#askingTurn = isAsking ? this.#turn : undefined;
  }

  note(messageId: string, text: string, turn: object): void {
    if (messageId) this.#byMessage.set(messageId, { text: endOf(text), turn });
  }

  /** Nothing for a message that people answer without naming it. */
  earlierIn(messageId: string): string | undefined {
    const { text, turn } = this.#byMessage.get(messageId) ?? {};
    return turn === this.#turn || turn === this.#askingTurn ? undefined : text;
  }
}
