import { readdir } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { normalizePath } from '@velto/core/paths';
import { noteSlip } from '../utils/disk/last-sound.ts';
import { folderOf, OWN_FOLDER, RECORD_FOLDERS } from './places.ts';

/** Programs that keep a folder alike on several computers name them in their user's language. */
const CONFLICT = /conflict|konflikt|conflit|conflito|ütköz|конфл|競合|冲突|衝突/i;
const OURS =
  /^(?:config|permissions|automations|triggers|views|(?:[a-z]+-)?folders|session|flow|task|canvas|colleague|SKILL|guide)\b.+\.(?:jsonl?|yaml|md)$/;

const NAMED_AT_MOST = 5;

const namesOf = (folder: string): Promise<string[]> => readdir(folder).catch(() => []);

/**
 * Where two computers have changed a file before either had the other's, such a program keeps one version beside it.
 * Nobody reads that, so its user has to hear of it, or takes what they have written there for lost.
 */
export async function noteConflictCopies(root: string): Promise<void> {
  const folders = ['', OWN_FOLDER, 'labels', 'statuses'].map((name) => join(root, name));
  for (const above of RECORD_FOLDERS.map((name) => folderOf(root, name)))
    folders.push(...(await namesOf(above)).map((name) => join(above, name)));
  const found: string[] = [];
  for (const folder of folders) {
    const copies = (await namesOf(folder)).filter((name) => OURS.test(name) && CONFLICT.test(name));
    found.push(...copies.map((name) => join(folder, name)));
  }
  if (found.length === 0) return;
  const names = found.slice(0, NAMED_AT_MOST).map((path) => normalizePath(relative(root, path)));
  if (found.length > NAMED_AT_MOST) names.push('…');
  noteSlip({ path: found[0]!, spoils: 'copies', names: names.join(', ') });
}
