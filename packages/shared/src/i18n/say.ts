import type { Said, TextValue } from '@velto/core/said';
import { messageOf } from '../utils/message-of.ts';
import { ENGLISH } from './english.ts';
import type english from './locales/en.json';

type EngineKey = Extract<keyof typeof english, `engine.${string}`>;

declare const mark: unique symbol;
/** English that a window may translate. Only what follows makes it, so that no text is added without its key. */
export type EngineWords = string & { readonly [mark]: true };

/** What an engine has to say, before it stands in a record. */
export class EngineText {
  readonly words: EngineWords;
  readonly said: Said;

  constructor(words: string, said: Said = {}) {
    this.words = words as EngineWords;
    this.said = said;
  }

  /** For a log or a template, which take anything. */
  toString(): string {
    return this.words;
  }
}

type Value = string | number | EngineText | readonly EngineText[];

/** Between several texts in the place of one. */
export const SEPARATOR = '; ';
/** What holds a whole command or answer is sent and stored once and not three times. */
const MAX_LENGTH = 4000;

const wordsOf = (value: Value): TextValue => {
  if (typeof value === 'string' || typeof value === 'number') return value;
  return value instanceof EngineText ? value.words : value.map(({ words }) => words);
};

const fill = (text: string, values: Record<string, TextValue>): string =>
  text.replaceAll(/\{\{(\w+)\}\}/g, (_place, name: string) => [values[name]].flat().join(SEPARATOR));

/** A text of the message tables. A value can be such a text itself, or several. */
export function say(key: EngineKey, given: Readonly<Record<string, Value>> = {}): EngineText {
  const values = Object.fromEntries(Object.entries(given).map(([name, value]) => [name, wordsOf(value)]));
  const words = fill(ENGLISH[key] ?? key, values);
  if (words.length > MAX_LENGTH) return new EngineText(words);
  const within = Object.values(given).flatMap((value) => (typeof value === 'object' ? value : []));
  const source = Object.keys(values).length > 0 ? { key, values } : { key };
  return new EngineText(words, Object.assign({}, ...within.map(({ said }) => said), { [words]: source }));
}

/** What somebody else said, such as a provider or a program. It is shown as it is. */
export const quote = <Text extends string>(text: string extends Text ? Text : never): EngineText =>
  new EngineText(text);

/** A failure that the user is told of. */
export class EngineError extends Error {
  readonly said: Said;

  constructor(text: EngineText, options?: ErrorOptions) {
    super(text.words, options);
    this.said = text.said;
  }
}

export const engineError = (...text: Parameters<typeof say>): EngineError => new EngineError(say(...text));

/** Why something that was tried has failed: of an error, or of what says it already. */
export const reasonOf = (thrown: unknown): EngineText =>
  new EngineText(messageOf(thrown), (thrown as { said?: Said } | null | undefined)?.said);

type Told<T> = T extends EngineText
  ? EngineWords
  : T extends string
    ? T
    : T extends object
      ? { [Key in keyof T]: Told<T[Key]> }
      : T;

/** What `tell` makes such a record of. */
export type Untold<T> = T extends EngineWords
  ? EngineText
  : T extends string
    ? T
    : T extends object
      ? { [Key in keyof T]: Untold<T[Key]> }
      : T;

function inWords(value: unknown, found: Said[]): unknown {
  if (value instanceof EngineText) {
    found.push(value.said);
    return value.words;
  }
  if (Array.isArray(value)) return value.map((one) => inWords(one, found));
  if (value === null || typeof value !== 'object') return value;
  return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, inWords(one, found)]));
}

/** The record with its texts in English, for all that read no more, and beside them what they were made from. */
export function tell<T extends object>(record: T): Told<T> & { said?: Said } {
  const found: Said[] = [];
  const told = inWords(record, found) as Told<T> & { said?: Said };
  const said = Object.assign({}, ...found) as Said;
  if (Object.keys(said).length > 0) told.said = said;
  return told;
}

/** The answer to a call that failed. */
export const tellFailure = (thrown: unknown) => tell({ success: false as const, error: reasonOf(thrown) });
