import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync } from '../utils/disk/files.ts';
import { CONFIG_DIR } from '../utils/paths.ts';
import { CONFIG_FILE } from './paths.ts';
import { withoutProxyPassword } from './secrets/proxy-password.ts';

export const MAX_CONFIG_BACKUPS = 3;
export const CONFIG_BACKUP_DATE_RE = /^config\.json\.bak-\d{4}-\d{2}-\d{2}$/;

/** Keeps the file as it was at the first change of a day, for the last few days with changes. Never throws. */
export function backupConfigFile(): void {
  try {
    const path = join(CONFIG_DIR, `config.json.bak-${localDate(new Date())}`);
    if (!existsSync(CONFIG_FILE)) return;
    if (!existsSync(path)) writeBackup(path, readFileSync(CONFIG_FILE, 'utf8'));
    const backups = readdirSync(CONFIG_DIR).filter((name) => CONFIG_BACKUP_DATE_RE.test(name));
    for (const name of backups.toSorted().slice(0, -MAX_CONFIG_BACKUPS)) removeQuietly(join(CONFIG_DIR, name));
    for (const name of backups.toSorted().slice(-MAX_CONFIG_BACKUPS)) removeTokens(join(CONFIG_DIR, name));
  } catch (error) {
    debug('[config] backupConfigFile failed:', error);
  }
}

/** A file that could not be used is kept beside the new one, for the user to correct. Never throws. */
export function removeTokensFromSetAsideConfigs(): void {
  try {
    const copies = readdirSync(CONFIG_DIR).filter((name) => name.startsWith('config.json.unreadable-'));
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
