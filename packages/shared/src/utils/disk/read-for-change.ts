import { attempt } from '@velto/core/attempt';
import { engineError } from '../../i18n/say.ts';
import { readTextFile, safeJsonParse } from './files.ts';

/**
 * Reads a user's JSON file that is about to be changed; undefined when there is none. Readers show a file with a typo
 * as empty or default, and a change made to that would be saved over everything the user had, so here it throws.
 */
export function readForChange<T>(path: string, isUsable: (stored: unknown) => stored is T): T | undefined {
  const text = readTextFile(path);
  if (text === undefined) return undefined;
  const stored = parse(text);
  if (!isUsable(stored)) throw engineError('engine.unreadableForChange', { path });
  return stored;
}

function parse(text: string): unknown {
  return attempt(() => safeJsonParse(text));
}

/** A power cut can leave nothing but zeros. */
export function holdsNothing(path: string): boolean {
  const text = readTextFile(path)?.replaceAll('\0', '').trim() || 'null';
  const stored = parse(text);
  return stored === null || (typeof stored === 'object' && Object.keys(stored).length === 0);
}
