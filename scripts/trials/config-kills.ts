/*
 * Checks that settings files stay whole when the program saving them is killed at a random moment.
 * Several lanes run side by side, each with its own home folder, and draw their kills from one
 * shared counter. After each kill a lane parses the JSON files left in its configuration folder.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';

const SAVER = join(import.meta.dirname, '../lib/programs/save-settings.ts');
const LANES = 4;

/** Kills a program 200 times while it saves settings; no file may be left empty or cut off. */
export default async function run(): Promise<string[]> {
  const files = await killWhileSaving(200);
  return [`200 kills, ${files} files read afterwards, all whole`];
}

/** Gives the number of files that were read; throws at the first that is not whole JSON. */
export async function killWhileSaving(kills: number): Promise<number> {
  let remaining = kills;
  let files = 0;
  const lane = async () => {
    const home = makeTestHome();
    try {
      // Tested and lowered in one step without an await, so the lanes together make no more kills
      // than asked for. The home stays, so each start meets what the last kill left.
      while (remaining-- > 0) {
        await saveUntilKilled(home);
        files += checkFiles(home.configDir);
      }
    } finally {
      home.dispose();
    }
  };
  await Promise.all(Array.from({ length: LANES }, lane));
  return files;
}

async function saveUntilKilled(home: TestHome): Promise<void> {
  const saver = spawn(process.execPath, [SAVER], { env: home.env, stdio: ['ignore', 'pipe', 'inherit'] });
  const exited = once(saver, 'exit');
  // An exit also ends the wait, so a program that fails before its first output does not leave the
  // lane hanging.
  await Promise.race([once(saver.stdout, 'data'), exited]);
  await sleep(Math.random() * 60);
  saver.kill('SIGKILL');
  const [, signal] = (await exited) as [number | null, string | null];
  if (signal !== 'SIGKILL') throw new Error('The program ended before it was killed');
}

function checkFiles(folder: string): number {
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  const damaged = names.filter((name) => name.includes('.unreadable-'));
  if (damaged.length > 0) throw new Error(`Found unreadable by the program itself: ${damaged.join(', ')}`);
  const files = names.filter((name) => name.endsWith('.json'));
  for (const name of files) parse(join(folder, name));
  return files.length;
}

function parse(path: string): void {
  const text = readFileSync(path, 'utf8');
  try {
    JSON.parse(text);
  } catch (error) {
    throw new Error(`${path} holds ${text.length} characters and does not parse`, { cause: error });
  }
}
