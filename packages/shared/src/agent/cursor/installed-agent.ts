/** The command-line agent that users install and sign in to on their own. */
import { execFile } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { buildProgramEnv } from '../backend/program-environment.ts';

export const CURSOR_INSTALL_PAGE = 'https://cursor.com/cli';

/** The words that start it. Its usual places only: a program of that name elsewhere on the path may be anything. */
export function findCursorAgent(): string[] | undefined {
  if (process.platform === 'win32') return findOnWindows();
  const home = homedir();
  const program = [
    join(home, '.local', 'bin', 'cursor-agent'),
    join(home, '.cursor', 'bin', 'cursor-agent'),
    '/usr/local/bin/cursor-agent',
    '/opt/homebrew/bin/cursor-agent',
  ].find((path) => existsSync(path));
  return program ? [program] : undefined;
}

/** What its "cursor-agent.cmd" starts in the end: through that file a message would end at its first line break. */
function findOnWindows(): string[] | undefined {
  const programs = process.env['LOCALAPPDATA'] || join(homedir(), 'AppData', 'Local');
  const versions = join(programs, 'cursor-agent', 'versions');
  const names = existsSync(versions) ? readdirSync(versions) : [];
  return names
    .toSorted((a, b) => b.localeCompare(a, 'en', { numeric: true }))
    .map((name) => ['node.exe', 'index.js'].map((file) => join(versions, name, file)))
    .find((files) => files.every((file) => existsSync(file)));
}

export interface CursorModel {
  id: string;
  name: string;
}

export async function listCursorModels(command: string[], timeoutMs = 15_000): Promise<CursorModel[]> {
  const options = { env: buildProgramEnv(), timeout: timeoutMs };
  const [program, ...args] = command as [string, ...string[]];
  const { stdout } = await promisify(execFile)(program, [...args, '--list-models'], options);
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
