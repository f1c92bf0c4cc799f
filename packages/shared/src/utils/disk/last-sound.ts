import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { attempt } from '@velto/core/attempt';
import { isRecord } from '../is-record.ts';
import { CONFIG_DIR } from '../paths.ts';
import { atomicWriteFileSync, stampOfFile, tryReadJsonFileSync } from './files.ts';

/** What files that this program acts by said when they could last be read, so that a slip in one switches nothing off. */
const recordPath = () => join(CONFIG_DIR, 'last-sound.json');

let known: { stamp: string; values: Record<string, unknown> } = { stamp: '', values: {} };

/** Another process may have written it meanwhile. */
function read(): Record<string, unknown> {
  const stamp = stampOfFile(recordPath());
  if (stamp !== known.stamp) {
    const stored = tryReadJsonFileSync(recordPath());
    known = { stamp, values: isRecord(stored) ? stored : {} };
  }
  return known.values;
}

export function getLastSound(path: string): unknown {
  const stored = read();
  return Object.hasOwn(stored, path) ? stored[path] : undefined;
}

function write(values: Record<string, unknown>): void {
  // On a full drive the file itself still holds.
  attempt(() => atomicWriteFileSync(recordPath(), JSON.stringify(values), { mode: 0o600 }));
}

/** Undefined where the file says nothing that could be missed. */
export function noteSound(path: string, value: object | undefined): void {
  slips.delete(path);
  const { [path]: before, ...others } = read();
  if (isDeepStrictEqual(before, value)) return;
  write(value ? { ...others, [path]: value } : others);
}

/** For a workspace that is taken off the list: its automations may hold keys. */
export function forgetSoundBelow(folder: string): void {
  const stored = Object.entries(read());
  const kept = stored.filter(([path]) => !path.startsWith(join(folder, '/')));
  if (kept.length < stored.length) write(Object.fromEntries(kept));
}

/** A slip in a file of which something holds all the same, for the user to hear of it. */
export interface FileSlip {
  path: string;
  /** All rules that allow, all automations, or those that are named; or the named files hold another computer's changes. */
  spoils: 'rules' | 'automations' | 'some' | 'copies';
  names?: string;
}

const slips = new Map<string, FileSlip & { stamp: string }>();

export function noteSlip(slip: FileSlip): void {
  slips.set(slip.path, { ...slip, stamp: stampOfFile(slip.path) });
  const problem = slip.spoils === 'copies' ? 'is not read, as it is the version of another computer' : 'has a mistake';
  console.warn(`[storage] ${slip.path} ${problem}: ${slip.names ?? 'what it said before holds as far as it can'}`);
}

/** Without those that have been edited or removed since. */
export const getFileSlips = (): FileSlip[] =>
  [...slips.values()]
    .filter(({ path, stamp }) => stampOfFile(path) === stamp)
    .map(({ stamp: _stamp, ...slip }) => slip);
