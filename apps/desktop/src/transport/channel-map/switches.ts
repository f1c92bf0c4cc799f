/*
 * Builds a reader and a writer entry for each key in `SERVED_SWITCHES`, with types that derive the
 * same names.
 */
import { SERVED_SWITCHES, type ServedSwitch, SWITCHES } from '@velto/shared/protocol/switches';
import { invoke, type InvokeEntry } from './entry.ts';

type Rows = typeof SWITCHES;
type Readers = { [Key in ServedSwitch as `get${Capitalize<Key>}`]: InvokeEntry<Rows[Key]['get']> };
type Writers = { [Key in ServedSwitch as `set${Capitalize<Key>}`]: InvokeEntry<Rows[Key]['set']> };

/** `getSpellCheck`, `setSpellCheck` and so on. */
export const switches = Object.fromEntries(
  SERVED_SWITCHES.flatMap((key) => {
    // Has to agree with `Capitalize` above, as the cast checks nothing: `spellCheck` becomes
    // `SpellCheck`.
    const name = key.charAt(0).toUpperCase() + key.slice(1);
    // `flatMap` removes only this outer array, which leaves the pairs that `fromEntries` needs.
    return [
      [`get${name}`, invoke(SWITCHES[key].get)],
      [`set${name}`, invoke(SWITCHES[key].set)],
    ];
  }),
) as Readers & Writers;
