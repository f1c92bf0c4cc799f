import type { Said } from '@velto/core/said';
import { reasonOf } from './engine-error.ts';
import { EngineText, type EngineWords } from './say.ts';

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
