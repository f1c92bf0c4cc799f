const MOST_CHARACTERS = 2000;

/**
 * No place shows more, and a name goes to every window with each change of its list. An endless one would stall them.
 */
export const cutName = (name: string): string =>
  name.length > MOST_CHARACTERS ? name.slice(0, MOST_CHARACTERS).toWellFormed() : name;

/**
 * A name or description out of a file that people and agents write: `"name": 2048` is a number there, and a forgotten
 * one nothing.
 */
export function readName(stored: unknown, fallback: string): string {
  const name = typeof stored === 'string' || typeof stored === 'number' ? String(stored) : '';
  return cutName(name) || fallback;
}
