import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { familyOf } from '../measuring/process-family.ts';

const BROWSER = /chrom|edge|--type=/i;
const UNFINISHED_FILE = /\.(tmp|lock|sock|partial)\b/;

/** Empty for a process that has ended. */
export function commandOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').slice(0, 200);
  } catch {
    return '';
  }
}

/** What the application has started besides the browser of its windows. */
export const helpersOf = (pid: number): string[] =>
  familyOf(pid)
    .filter((member) => member !== pid)
    .map(commandOf)
    .filter((command) => command && !BROWSER.test(command));

/** Where each waiting timer was started, as `timer-probe.js` in that process tells it. */
export async function timersOf(pid: number, probeFile: string): Promise<string[]> {
  rmSync(probeFile, { force: true });
  process.kill(pid, 'SIGUSR2');
  while (!existsSync(probeFile)) await wait(50);
  return JSON.parse(readFileSync(probeFile, 'utf8')) as string[];
}

/** A service that was first used in the day keeps its one timer; more from one place belong to work that is over. */
export function leakedTimers(before: string[], after: string[]): string[] {
  const count = (places: string[], place: string) => places.filter((other) => other === place).length;
  return [...new Set(after)]
    .filter((place) => count(after, place) > Math.max(1, count(before, place)))
    .map((place) => `${count(after, place)} from ${place}`);
}

export function leftFiles(temporaryFolder: string, configDir: string): string[] {
  const stored = readdirSync(configDir, { recursive: true, encoding: 'utf8' });
  const temporary = readdirSync(temporaryFolder, { recursive: true, withFileTypes: true })
    .filter((entry) => !entry.isDirectory())
    .map(({ parentPath, name }) => join(parentPath, name));
  return [...temporary, ...stored.filter((path) => UNFINISHED_FILE.test(path))];
}
