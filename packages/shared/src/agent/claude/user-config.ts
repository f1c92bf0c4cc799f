import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { debug } from '../../utils/debug.ts';
import { readJsonFileSync } from '../../utils/disk/files.ts';
import { noteSetAsideFile } from '../../utils/disk/json-store.ts';

const UTF8_BOM = '\u{FEFF}';
const RETRY_MS = 100;
const KEPT_DAYS = 365;
const FOR_GOOD = 36_500;

let isChecked = false;

/** The next query looks at the file again. */
export function resetClaudeConfigCheck(): void {
  isChecked = false;
}

/**
 * The executable refuses to start on a broken "~/.claude.json". The file is the user's own, with settings and sign-ins
 * of other programs too, so whatever is reset or removed here is copied first.
 */
export function ensureClaudeConfig(): void {
  if (isChecked) return;
  isChecked = true;
  removeStaleCopies();
  const path = join(homedir(), '.claude.json');
  if (!existsSync(path)) {
    debug('[options] ~/.claude.json missing, creating with {}');
    writeConfigSafe(path, '{}');
    return;
  }
  let raw: string;
  try {
    raw = readFileSync(path, 'utf8');
  } catch (error) {
    // Unreadable now is not broken: another program may hold the file.
    debug('[options] ~/.claude.json cannot be read, leaving it alone:', error);
    return;
  }
  repair(path, raw);
}

function repair(path: string, raw: string): void {
  const hadBom = raw.startsWith(UTF8_BOM);
  const text = hadBom ? raw.slice(1) : raw;
  if (!text.trim()) {
    debug(`[options] ~/.claude.json is empty${hadBom ? ' (had BOM)' : ''}, resetting to {}`);
    writeConfigSafe(path, '{}');
    return;
  }
  try {
    JSON.parse(text);
  } catch {
    const copy = keepCopy(path);
    if (!copy) return;
    noteSetAsideFile({ path, copy });
    debug('[options] ~/.claude.json is corrupted, resetting to {}');
    writeConfigSafe(path, '{}');
    return;
  }
  if (!hadBom) return;
  debug('[options] ~/.claude.json had UTF-8 BOM, rewriting without BOM');
  writeConfigSafe(path, text);
}

/**
 * After 30 days of rest the executable deletes a conversation, and an agent whose chat is taken up again would know
 * only the beginnings of what was said. It clears the user's own conversations too, so a longer time of theirs counts.
 */
export function daysToKeepConversations(): number {
  const path = join(process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude'), 'settings.json');
  if (!existsSync(path)) return KEPT_DAYS;
  try {
    const { cleanupPeriodDays } = readJsonFileSync(path) as { cleanupPeriodDays?: unknown };
    return Math.max(KEPT_DAYS, Number(cleanupPeriodDays) || 0);
  } catch {
    return FOR_GOOD;
  }
}

function removeStaleCopies(): void {
  const home = homedir();
  let names: string[] = [];
  try {
    names = readdirSync(home).filter(
      (name) => name === '.claude.json.backup' || name.startsWith('.claude.json.corrupted.'),
    );
  } catch {
    return;
  }
  for (const name of names) {
    const path = join(home, name);
    if (!keepCopy(path)) continue;
    try {
      rmSync(path);
      debug(`[options] Removed stale ~/${name}`);
    } catch (error) {
      debug(`[options] Failed to remove ~/${name}:`, error);
    }
  }
}

/** Undefined when there is no copy, and the file must stay as it is. */
function keepCopy(path: string): string | undefined {
  const folder = join(homedir(), '.velto', 'claude-config-copies');
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const copy = join(folder, `${path.slice(path.lastIndexOf('.claude.json') + 1)}.${Date.now()}`);
    copyFileSync(path, copy);
    return copy;
  } catch (error) {
    debug(`[options] Failed to copy ${path}, leaving it alone:`, error);
    return undefined;
  }
}

/** Never throws: a query can still start with the file as it is. */
export function writeConfigSafe(path: string, content: string): void {
  try {
    writeFileSync(path, content);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (process.platform !== 'win32' || (code !== 'EBUSY' && code !== 'EPERM')) {
      debug('[options] Failed to write ~/.claude.json:', error);
      return;
    }
    debug(`[options] Write failed with ${code}, retrying after 100ms...`);
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RETRY_MS);
    retryWrite(path, content);
  }
}

function retryWrite(path: string, content: string): void {
  try {
    writeFileSync(path, content);
    debug('[options] Retry succeeded');
  } catch (error) {
    debug('[options] Retry also failed:', error);
  }
}
