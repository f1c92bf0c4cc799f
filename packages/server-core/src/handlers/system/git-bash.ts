import { execFile } from 'node:child_process';
import { stat } from 'node:fs/promises';
import { win32 } from 'node:path';
import { promisify } from 'node:util';
import { clearGitBashPath, getGitBashPath, setGitBashPath } from '@velto/shared/config/settings';
import type { GitBashStatus } from '@velto/shared/protocol/host';
import { say, tell } from '@velto/shared/i18n/say';

const ENVIRONMENT_KEY = 'CLAUDE_CODE_GIT_BASH_PATH';
const run = promisify(execFile);

export type GitBashValidation = { valid: true; path: string } | { valid: false; error: string };

export const isGitBashExecutablePath = (path: string): boolean => /(^|[\\/])bash\.exe$/i.test(path.trim());

export async function validateGitBashPath(path: string): Promise<GitBashValidation> {
  const trimmed = path.trim();
  if (!isGitBashExecutablePath(trimmed)) return tell({ valid: false, error: say('engine.gitBash.notBash') });
  try {
    const isFile = (await stat(trimmed)).isFile();
    return isFile ? { valid: true, path: trimmed } : { valid: false, error: 'Path must point to a file' };
  } catch {
    return tell({ valid: false, error: say('engine.gitBash.missing') });
  }
}

const isUsable = async (path: string) => (await validateGitBashPath(path)).valid;

/** Agents on Windows run their commands in this shell, so they inherit where it is. */
export async function findGitBash(platform: NodeJS.Platform = process.platform): Promise<GitBashStatus> {
  if (platform !== 'win32') return { found: true, path: null, platform };
  const stored = getGitBashPath();
  if (stored && (await isUsable(stored))) return use(stored.trim(), platform);
  if (stored) clearGitBashPath();
  for (const path of [...usualPlaces(), await findOnPath()]) {
    if (!path || !(await isUsable(path))) continue;
    setGitBashPath(path);
    return use(path, platform);
  }
  delete process.env[ENVIRONMENT_KEY];
  return { found: false, path: null, platform };
}

function use(path: string, platform: string): GitBashStatus {
  process.env[ENVIRONMENT_KEY] = path;
  return { found: true, path, platform };
}

function usualPlaces(): string[] {
  const { LOCALAPPDATA = '', PROGRAMFILES = '' } = process.env;
  const folders = [
    String.raw`C:\Program Files`,
    String.raw`C:\Program Files (x86)`,
    LOCALAPPDATA && win32.join(LOCALAPPDATA, 'Programs'),
    PROGRAMFILES,
  ];
  return folders.filter(Boolean).map((folder) => win32.join(folder, 'Git', 'bin', 'bash.exe'));
}

async function findOnPath(): Promise<string | undefined> {
  try {
    const { stdout } = await run('where', ['bash'], { timeout: 5_000 });
    const first = stdout.split('\n', 1)[0]?.trim();
    return first && /git/i.test(first) ? first : undefined;
  } catch {
    return undefined;
  }
}

export async function chooseGitBash(path: string): Promise<{ success: boolean; error?: string }> {
  const result = await validateGitBashPath(path);
  if (!result.valid) return { success: false, error: result.error };
  setGitBashPath(result.path);
  process.env[ENVIRONMENT_KEY] = result.path;
  return { success: true };
}
