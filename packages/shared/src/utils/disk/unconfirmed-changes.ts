import { readFileSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { isRecord } from '../is-record.ts';
import { CONFIG_DIR } from '../paths.ts';
import { atomicWriteFileSync } from './files.ts';

/** One sign for each byte, so that any file can be put back as it was; undefined for one that is missing. */
export type Content = string | undefined;

interface Unconfirmed {
  holds: string | null;
  changed: string | null;
}

const recordPath = () => join(CONFIG_DIR, 'unconfirmed-changes.json');
let changes: Map<string, Unconfirmed> | undefined;

function read(): Map<string, Unconfirmed> {
  if (changes) return changes;
  const stored: unknown = attempt(() => JSON.parse(readFileSync(recordPath(), 'utf8')));
  return (changes = new Map(isRecord(stored) ? (Object.entries(stored) as [string, Unconfirmed][]) : []));
}

/** On a full drive it holds until the next start, and the agent's turn goes on. Automations may hold keys. */
const write = () =>
  attempt(() => atomicWriteFileSync(recordPath(), JSON.stringify(Object.fromEntries(read())), { mode: 0o600 }));

/**
 * What holds in the place of a file's content, after a change that nobody has said yes to; `null` if nothing does. Once
 * the file holds anything else, somebody has looked at it since.
 */
export function contentInForce(path: string, content: Content): Content {
  const change = read().get(path);
  return change && change.changed === (content ?? null) ? (change.holds ?? undefined) : content;
}

export function noteUnconfirmed(path: string, before: Content, after: Content): void {
  // A second change doesn't confirm the first.
  const holds = contentInForce(path, before);
  if (holds === after) read().delete(path);
  else read().set(path, { holds: holds ?? null, changed: after ?? null });
  write();
}

/** Those of these files that still wait for an answer. */
export const listUnconfirmed = (paths: readonly string[]): string[] => paths.filter((path) => read().has(path));

export function holdsInstead(path: string): Content {
  return read().get(path)?.holds ?? undefined;
}

/** From now on the file holds as it is. */
export function confirmChange(path: string): void {
  if (!read().delete(path)) return;
  write();
  // Whoever follows the file looks at it again.
  attempt(() => utimesSync(path, new Date(), new Date()));
}
