import type { PageSends } from '@velto/session-tools-core/browser-pane-fns';
import type { Sending } from './sending.ts';

/** What the agent did last. */
interface Act {
  at: number;
  isScript: boolean;
  /** What the user has said to what it sends. */
  isAllowed?: boolean;
  /** A script has pressed what reads like "Buy" or "Delete", and nobody was asked. */
  isRisky: boolean;
}

/** Something that waits for the user's word. */
export interface Held {
  view: Omit<PageSends['waiting'][number], 'id'>;
  /** Belongs to one window, and goes with its page. */
  window: object;
  sending?: Sending;
  /** Has to be pressed again: while it waits for its answer, a page that sends a form does nothing else. */
  isRefused: boolean;
  answer(isAllowed: boolean): void;
  beforeRepeat?(): void;
}

const KEPT = 200;

export function keep<T>(list: T[], entry: T): void {
  if (list.push(entry) > KEPT) list.shift();
}

/** One chat's acts in its browser windows, and what its user has said to them. */
export class Chat {
  /** In Execute everything is sent. */
  readonly isAsking: () => boolean;
  readonly allowed: Sending[] = [];
  /** Allowed with other numbers and texts, too. */
  readonly allowedKinds: Sending[] = [];
  /** What the agent has put into fields. */
  readonly typed: string[] = [];
  act: Act = { at: -Infinity, isScript: false, isRisky: false };
  readonly #held = new Map<string, Held>();
  #isNextActAllowed = false;
  #lastId = 0;
  readonly #refused = new Set<string>();
  readonly #told = new Set<string>();

  constructor(isAsking: () => boolean) {
    this.isAsking = isAsking;
  }

  begin(texts: string[], isScript: boolean): void {
    this.act = { at: Date.now(), isScript, isAllowed: this.#isNextActAllowed || undefined, isRisky: false };
    this.#isNextActAllowed = false;
    for (const text of texts) keep(this.typed, text);
  }

  allowNextAct(): void {
    this.#isNextActAllowed = true;
  }

  noteRefused(what: string): void {
    this.#refused.add(what);
  }

  hold(held: Held): void {
    this.#held.set(`${++this.#lastId}`, held);
  }

  isWaiting(window: object): boolean {
    return this.#held.values().some((held) => held.window === window);
  }

  /** What was refused without a question is told once. */
  pending(): PageSends {
    const refused = [...this.#refused].filter((what) => !this.#told.has(what));
    for (const what of refused) this.#told.add(what);
    this.#refused.clear();
    return { waiting: [...this.#held].map(([id, { view }]) => ({ ...view, id })), refused };
  }

  answer(ids: string[], isAllowed: boolean, isAlways = false): boolean {
    return ids.some((id) => this.#held.has(id)) && this.answerAll(isAllowed, isAlways);
  }

  /** One answer for all that the act has sent, meanwhile too. True when it has to be done again. */
  answerAll(isAllowed: boolean, isAlways = false): boolean {
    const all = [...this.#held.values()];
    if (all.length === 0) return false;
    this.#held.clear();
    const mustRepeat = isAllowed && all.some(({ isRefused }) => isRefused);
    this.act = { ...this.act, at: Date.now(), isAllowed };
    for (const { sending, answer, beforeRepeat } of all) {
      if (isAllowed && sending) keep(isAlways ? this.allowedKinds : this.allowed, sending);
      answer(isAllowed && !mustRepeat);
      if (mustRepeat) beforeRepeat?.();
    }
    return mustRepeat;
  }

  /** Nobody can allow any more what a page that has gone would have sent. */
  drop(window: object): void {
    for (const [id, held] of this.#held) {
      if (held.window !== window) continue;
      this.#held.delete(id);
      held.answer(false);
    }
  }
}
