/**
 * What an agent starts with "&" has no parent once its shell has ended, and neither backend keeps track of it. It is
 * known again by a variable that it has inherited, and is hung up on as by a terminal that closes: what was started
 * with `nohup`, or has made itself a group of its own as editors and daemons do, goes on.
 */
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { CONFIG_DIR } from '@velto/shared/utils/paths';

const VARIABLE = 'VELTO_JOB_OWNER';

interface RunningProcess {
  pid: number;
  group: number;
  environment(): Promise<string>;
}

const digest = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 16);

/** Without a session, what the marks of all sessions of this installation begin with. */
const markOf = (sessionId?: string) => digest(CONFIG_DIR) + (sessionId === undefined ? '' : digest(sessionId));

export const shellJobEnvironment = (sessionId: string): Record<string, string> => ({ [VARIABLE]: markOf(sessionId) });

let search: Promise<void> = Promise.resolve();
let next: { marks: string[]; done: Promise<void> } | undefined;

/**
 * Those of one session, or of all. Never rejects. Windows has no groups to know them by. Sessions that end together
 * share one search: each opens a file for every process, and hundreds of searches at once run out of them.
 */
export function hangUpShellJobs(sessionId?: string): Promise<void> {
  if (process.platform === 'win32') return Promise.resolve();
  if (!next) {
    const marks: string[] = [];
    search = search.then(() => {
      next = undefined;
      return hangUp(marks);
    });
    next = { marks, done: search };
  }
  next.marks.push(`${VARIABLE}=${markOf(sessionId)}`);
  return next.done;
}

async function hangUp(marks: readonly string[]): Promise<void> {
  const processes = await (process.platform === 'linux' ? readProc() : askPs()).catch(() => []);
  // The agents themselves are in this process's group.
  const spared = new Set(processes.map(({ pid, group }) => (pid === process.pid ? group : pid)));
  const leaderless = processes.filter(({ pid, group }) => group > 0 && pid !== process.pid && !spared.has(group));
  await Promise.allSettled(
    leaderless.map(async ({ pid, environment }) => {
      const variables = await environment();
      if (marks.some((mark) => variables.includes(mark))) process.kill(pid, 'SIGHUP');
    }),
  );
}

async function readProc(): Promise<RunningProcess[]> {
  const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const read = async (pid: string): Promise<RunningProcess[]> => {
    const stat = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '');
    // The program's name stands in brackets and may hold spaces.
    const [state, , group] = stat.split(') ').at(-1)!.split(' ');
    if (!group || state === 'Z') return [];
    return [{ pid: Number(pid), group: Number(group), environment: () => readFile(`/proc/${pid}/environ`, 'latin1') }];
  };
  return (await Promise.all(pids.map(read))).flat();
}

async function askPs(): Promise<RunningProcess[]> {
  const { stdout } = await promisify(execFile)('/bin/ps', ['-AEww', '-o', 'pid=,pgid=,command='], {
    maxBuffer: 2 ** 26,
  });
  return [...stdout.matchAll(/^ *(\d+) +(\d+) (.*)$/gm)].map(([, pid, group, rest = '']) => ({
    pid: Number(pid),
    group: Number(group),
    environment: async () => rest,
  }));
}
