import { execFile, spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { promisify } from 'node:util';

const run = promisify(execFile);

/** What tells a running process from a later one that was given its number. Undefined when it doesn't run. */
export async function processIdentity(pid: number): Promise<string | undefined> {
  try {
    return (process.platform === 'linux' ? linuxProcessIdentity(pid) : await askForStartTime(pid)) || undefined;
  } catch {
    return undefined;
  }
}

export function linuxProcessIdentity(pid: number): string | undefined {
  try {
    // The program's name stands in brackets and may hold spaces.
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ');
    const [state, ticksSinceBoot] = [fields[0], fields[19]];
    if (state === 'Z') return undefined;
    return `${readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()} ${ticksSinceBoot}`;
  } catch {
    return undefined;
  }
}

const ANSWER_MS = 10_000;

/** Since 1970, in milliseconds; undefined where the system doesn't tell. Not for Linux, where a container has no "ps". */
export function startOf(pid: number): number | undefined {
  const isWindows = process.platform === 'win32';
  const script = `([DateTimeOffset](Get-Process -Id ${pid}).StartTime).ToUnixTimeMilliseconds()`;
  const [program, words, env] = isWindows
    ? ['powershell', ['-NoProfile', '-Command', script], process.env]
    : ['/bin/ps', ['-o', 'lstart=', '-p', String(pid)], { LC_ALL: 'C', TZ: 'UTC' }];
  const { stdout } = spawnSync(program, words, { encoding: 'utf8', env, timeout: ANSWER_MS, windowsHide: true });
  return (isWindows ? Number(stdout) : Date.parse(`${stdout} UTC`)) || undefined;
}

async function askForStartTime(pid: number): Promise<string> {
  const script = `(Get-Process -Id ${pid}).StartTime.ToFileTimeUtc()`;
  const { stdout } = await (process.platform === 'win32'
    ? run('powershell', ['-NoProfile', '-Command', script], { windowsHide: true })
    : run('/bin/ps', ['-o', 'lstart=', '-p', String(pid)], { env: { LC_ALL: 'C', TZ: 'UTC' } }));
  return stdout.trim();
}
