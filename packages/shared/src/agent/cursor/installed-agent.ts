/** The command-line agent that users install and sign in to on their own. */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { buildProgramEnv } from '../backend/program-environment.ts';

export const CURSOR_INSTALL_PAGE = 'https://cursor.com/cli';

/** Its usual places only: a program of that name elsewhere on the path may be anything. */
export function findCursorAgent(): string | undefined {
  const home = homedir();
  return [
    join(home, '.local', 'bin', 'cursor-agent'),
    join(home, '.cursor', 'bin', 'cursor-agent'),
    '/usr/local/bin/cursor-agent',
    '/opt/homebrew/bin/cursor-agent',
  ].find((path) => existsSync(path));
}

export interface CursorModel {
  id: string;
  name: string;
}

export async function listCursorModels(binary: string, timeoutMs = 15_000): Promise<CursorModel[]> {
  const options = { env: buildProgramEnv(), timeout: timeoutMs };
  const { stdout } = await promisify(execFile)(binary, ['--list-models'], options);
  return parseModelList(stdout);
}

/** Lines such as "gpt-5 - GPT-5 (default)". */
export function parseModelList(stdout: string): CursorModel[] {
  return stdout.split('\n').flatMap((line) => {
    const [, id, rest] = /^(\S+)\s+-\s+(.+)$/.exec(line.trim()) ?? [];
    if (!id || !rest || /^available models/i.test(line.trim())) return [];
    return [{ id, name: rest.replace(/\s*\((current, )?default\)$/i, '').trim() }];
  });
}
