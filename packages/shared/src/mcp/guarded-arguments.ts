import { realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { attempt } from '@velto/core/attempt';
import { findGuardedPlaces, GUARDED_REFUSAL } from '@velto/session-tools-core/runtime/guarded-files';
import { isWithin } from '@velto/session-tools-core/runtime/path-security';
import { isRecord } from '../utils/is-record.ts';

const LONGEST_PATH = 4096;
const HOME = /^(?:~|\$HOME|\$\{HOME\}|%USERPROFILE%)(?=$|[\\/])/i;
/** A mere look at one sends the user's login to that computer. */
const FOREIGN_SHARE = /^[\\/]{2}/;

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return Array.isArray(value) || isRecord(value) ? Object.values(value).flatMap(textsIn) : [];
}

function pathsOf(text: string, folders: readonly string[]): string[] {
  const plain = text.trim();
  if (!plain || plain.length > LONGEST_PATH || FOREIGN_SHARE.test(plain)) return [];
  const path = /^file:/i.test(plain)
    ? attempt(() => fileURLToPath(plain), plain)
    : plain.replace(HOME, () => homedir());
  return folders.map((folder) => resolve(folder, path));
}

/**
 * For a server that could open the user's keys and sign-ins: refuses a call that names one, or a folder of ours with some
 * in it. Relative names count from all `folders`, since each server has its own idea of them.
 */
export async function refuseGuardedFiles(args: unknown, folders: readonly string[]): Promise<void> {
  const paths = new Set(textsIn(args).flatMap((text) => pathsOf(text, folders)));
  const found = await Promise.all([...paths].map((path) => realpath(path).catch(() => undefined)));
  const guarded = findGuardedPlaces();
  const leadsThere = (file: string) =>
    guarded.some((place) => isWithin(place, file) || (isWithin(file, place) && !isWithin(file, homedir())));
  if (found.some((file) => file !== undefined && leadsThere(file))) throw new Error(GUARDED_REFUSAL);
}
