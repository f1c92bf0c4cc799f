/**
 * What an agent starts with "&" has no parent once its shell has ended, and neither backend keeps track of it. It is
 * known again by a variable that it has inherited, and is hung up on as by a terminal that closes: what was started
 * with `nohup`, or has made itself a group of its own as editors and daemons do, goes on.
 */
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { uptime } from 'node:os';
import { promisify } from 'node:util';
import { CONFIG_DIR } from '@velto/shared/utils/paths';

interface Wanted {
  mark: string;
  since: number;
}

const VARIABLE = 'VELTO_JOB_OWNER';

interface RunningProcess {
  pid: number;
  group: number;
  startedAt: number;
  environment(): Promise<string>;
}

const digest = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 16);

/** Without a session, what the marks of all sessions of this installation begin with. */
const markOf = (sessionId?: string) => digest(CONFIG_DIR) + (sessionId === undefined ? '' : digest(sessionId));

export const shellJobEnvironment = (sessionId: string): Record<string, string> => ({ [VARIABLE]: markOf(sessionId) });

let search: Promise<void> = Promise.resolve();
let next: { wanted: Wanted[]; done: Promise<void> } | undefined;

/**
 * Those of one session, or of all, that were started since then. Never rejects. Windows has no groups to know them by.
 * Sessions that end together share one search: each opens a file for every process, and hundreds of searches at once
 * run out of them.
 */
export function hangUpShellJobs(sessionId?: string, since = 0): Promise<void> {
  if (process.platform === 'win32') return Promise.resolve();
  if (!next) {
    const wanted: Wanted[] = [];
    search = search.then(() => {
      next = undefined;
      return hangUp(wanted);
    });
    next = { wanted, done: search };
  }
  next.wanted.push({ mark: `${VARIABLE}=${markOf(sessionId)}`, since });
  return next.done;
}

async function hangUp(wanted: readonly Wanted[]): Promise<void> {
  const processes = await (process.platform === 'linux' ? readProc() : askPs()).catch(() => []);
  // The agents themselves are in this process's group.
  const spared = new Set(processes.map(({ pid, group }) => (pid === process.pid ? group : pid)));
  const leaderless = processes.filter(({ pid, group }) => group > 0 && pid !== process.pid && !spared.has(group));
  await Promise.allSettled(
    leaderless.map(async ({ pid, startedAt, environment }) => {
      const variables = await environment();
      if (wanted.some(({ mark, since }) => startedAt >= since && variables.includes(mark))) process.kill(pid, 'SIGHUP');
    }),
  );
}

const CLOCK_TICK_MS = 10;

async function readProc(): Promise<RunningProcess[]> {
  // No disk is asked, and a file at a time in the background would cost ten times as much.
  const readStat = (pid: string | number) => {
    let stat = '';
    try {
      stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    } catch {
      // It has ended meanwhile.
    }
    // The program's name stands in brackets and may hold spaces.
    const fields = stat.split(') ').at(-1)!.split(' ');
    return { state: fields[0], group: fields[2], ticks: Number(fields[19]) };
  };
  const ownTicks = readStat(process.pid).ticks;
  // Node counts from when it was loaded, which takes long on a busy disk: what an earlier answer left running would
  // seem to come from the next one. In some containers the uptime is that of the container, and the ticks are not.
  const bootedAt = Date.now() - uptime() * 1000;
  const ownStart = Math.min(bootedAt + ownTicks * CLOCK_TICK_MS, performance.timeOrigin);
  const read = (pid: string): RunningProcess[] => {
    const { state, group, ticks } = readStat(pid);
    if (!group || state === 'Z') return [];
    const startedAt = ownStart + (ticks - ownTicks) * CLOCK_TICK_MS;
    const environment = () => readFile(`/proc/${pid}/environ`, 'latin1');
    return [{ pid: Number(pid), group: Number(group), startedAt, environment }];
  };
  const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  return pids.flatMap(read);
}

async function askPs(): Promise<RunningProcess[]> {
  const { stdout } = await promisify(execFile)('/bin/ps', ['-AEww', '-o', 'pid=,pgid=,lstart=,command='], {
    maxBuffer: 2 ** 26,
    env: { LC_ALL: 'C', TZ: 'UTC' },
  });
  return [...stdout.matchAll(/^ *(\d+) +(\d+) +(\w+ \w+ +\d+ [\d:]+ \d+) +(.*)$/gm)].map(
    ([, pid, group, start, rest = '']) => ({
      pid: Number(pid),
      group: Number(group),
      startedAt: Date.parse(`${start} UTC`),
      environment: async () => rest,
    }),
  );
}
