import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync, createFile, safeJsonParse } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { CONFIG_DIR } from '../utils/paths.ts';
import { CONFIG_FILE, LAST_CONFIG_FILE } from './paths.ts';
import { withoutProxyPassword } from './secrets/proxy-password.ts';

export const MAX_CONFIG_BACKUPS = 3;
export const CONFIG_BACKUP_DATE_RE = /^config\.json\.bak-\d{4}-\d{2}-\d{2}$/;

const SET_ASIDE = 'config.json.unreadable-';

interface ConfigBackup {
  path: string;
  stored: Record<string, unknown>;
}

/** A damaged file is set aside, and would only push a good backup out; an empty list is nothing to go back to. */
function readWorthKeeping(text: string): Record<string, unknown> | undefined {
  const stored = attempt(() => safeJsonParse(text));
  return isRecord(stored) && Array.isArray(stored.workspaces) && stored.workspaces.length > 0 ? stored : undefined;
}

const listBackups = (names: readonly string[]) => names.filter((name) => CONFIG_BACKUP_DATE_RE.test(name)).toSorted();

/** The newest that can be read. */
export function findConfigBackup(): ConfigBackup | undefined {
  const ofDays = listBackups(attempt(() => readdirSync(CONFIG_DIR), [])).map((name) => join(CONFIG_DIR, name));
  for (const path of [LAST_CONFIG_FILE, ...ofDays.toReversed()]) {
    const stored = attempt(() => readWorthKeeping(readFileSync(path, 'utf8')));
    if (stored) return { path, stored };
  }
  return undefined;
}

/**
 * Keeps the file as it was at the first change of a day, for the last few days with changes. While a file waits that
 * was set aside, its user may need each of them. Never throws.
 */
export function backupConfigFile(): void {
  try {
    const path = join(CONFIG_DIR, `config.json.bak-${localDate(new Date())}`);
    if (!existsSync(CONFIG_FILE)) return;
    if (!existsSync(path)) {
      const text = readFileSync(CONFIG_FILE, 'utf8');
      if (readWorthKeeping(text)) writeBackup(path, text);
    }
    const names = readdirSync(CONFIG_DIR);
    const backups = listBackups(names);
    const isNeeded = names.some((name) => name.startsWith(SET_ASIDE));
    const old = isNeeded ? [] : backups.slice(0, -MAX_CONFIG_BACKUPS);
    for (const name of old) removeQuietly(join(CONFIG_DIR, name));
    for (const name of backups.slice(old.length)) removeTokens(join(CONFIG_DIR, name));
  } catch (error) {
    debug('[config] backupConfigFile failed:', error);
  }
}

/** The backup of a day lacks what was made since its first change. Never throws, and nobody waits for the disk. */
export function keepLastConfig(stored: object): void {
  attempt(() => void createFile(LAST_CONFIG_FILE, withoutTokens(JSON.stringify(stored))));
}

/** A file that could not be used is kept beside the new one, for the user to correct. Never throws. */
export function removeTokensFromSetAsideConfigs(): void {
  try {
    const copies = readdirSync(CONFIG_DIR).filter((name) => name.startsWith(SET_ASIDE));
    for (const name of copies) removeTokens(join(CONFIG_DIR, name));
  } catch (error) {
    debug('[config] removeTokensFromSetAsideConfigs failed:', error);
  }
}

const TOKEN = /("token"\s*:\s*)"(?:[^"\\\n]|\\.)*"?/g;
const PROXY_ADDRESS = /(?<="https?Proxy"\s*:\s*")(?:[^"\\\n]|\\.)*/g;

/** On the text, so that it works for a damaged file too. The credential store has the tokens and passwords. */
const withoutTokens = (text: string): string =>
  text.replace(TOKEN, '$1""').replace(PROXY_ADDRESS, withoutProxyPassword);

function writeBackup(path: string, text: string): void {
  atomicWriteFileSync(path, withoutTokens(text), { mode: 0o600 });
}

function removeTokens(path: string): void {
  const text = readFileSync(path, 'utf8');
  if (withoutTokens(text) !== text) writeBackup(path, text);
}

function localDate(date: Date): string {
  const parts = [date.getFullYear(), date.getMonth() + 1, date.getDate()];
  return parts.map((part) => String(part).padStart(2, '0')).join('-');
}

function removeQuietly(path: string): void {
  try {
    rmSync(path);
  } catch {
    // One backup too many harms nobody.
  }
}
