import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

const TICK_MS = 10;

/** A process and everything that it started. */
export function familyOf(root: number): number[] {
  const processes = execFileSync('ps', ['-eo', 'pid=,ppid='], { encoding: 'utf8' })
    .trim()
    .split('\n')
    .map((line) => line.trim().split(/\s+/).map(Number) as [pid: number, parent: number]);
  const family = new Set([root]);
  // Children can have lower numbers than their parents, so one pass is not enough.
  for (let size = 0; size !== family.size;) {
    size = family.size;
    for (const [pid, parent] of processes) if (family.has(parent)) family.add(pid);
  }
  return [...family];
}

const sum = (pids: number[], read: (pid: number) => number) => pids.reduce((total, pid) => total + read(pid), 0);

/**
 * What a family holds for itself, and the parts of program files that it has loaded, each once. Other programs on the
 * machine that use the same files would change a proportional share of them.
 */
export function megabytesOf(root: number): number {
  const files = new Map<string, number>();
  const own = sum(familyOf(root), (pid) => ownKilobytes(pid, files));
  return (own + files.values().reduce((total, kilobytes) => total + kilobytes, 0)) / 1024;
}

/** The processor time that a family has used so far. */
export const processorMsOf = (root: number): number => sum(familyOf(root), processorTicks) * TICK_MS;

/** Each mapping begins with its addresses; memory that only processes share has no file, or one that is gone. */
const MAPPING = /^[\da-f]+-[\da-f]+ \S+ (?<offset>\S+) \S+ \d+ *(?<file>.*)$/;

function ownKilobytes(pid: number, files: Map<string, number>): number {
  let text: string;
  try {
    text = readFileSync(`/proc/${pid}/smaps`, 'utf8');
  } catch {
    return 0;
  }
  let own = 0;
  for (const mapping of text.split(/^(?=[\da-f]+-[\da-f]+ )/m)) {
    const kilobytes = (name: string) => Number(new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(mapping)?.[1] ?? 0);
    const { offset, file = '' } = MAPPING.exec(mapping.slice(0, mapping.indexOf('\n')))?.groups ?? {};
    const isProgram = file.startsWith('/') && !/^\/(dev\/shm|memfd:)|\(deleted\)$/.test(file);
    const written = kilobytes('Private_Dirty');
    own += isProgram ? written : kilobytes('Pss');
    if (!isProgram) continue;
    const part = `${file} ${offset}`;
    files.set(part, Math.max(files.get(part) ?? 0, kilobytes('Rss') - written));
  }
  return own;
}

/** Zero for a process that has ended. */
function processorTicks(pid: number): number {
  try {
    // The program's name stands in brackets and may hold spaces.
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ');
    return Number(fields[11]) + Number(fields[12]);
  } catch {
    return 0;
  }
}
