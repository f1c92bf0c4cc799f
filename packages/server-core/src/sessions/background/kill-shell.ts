import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const run = promisify(execFile);

interface ProcessEntry {
  pid: number;
  parentPid: number;
  command: string;
}

/**
 * The processes below `root` whose command line holds the text. Only our own descendants count: the same command
 * may run in the user's terminal, and a search of the whole machine would end it there too.
 */
export function descendantsRunning(processes: ProcessEntry[], root: number, command: string): number[] {
  const children = Map.groupBy(processes, ({ parentPid }) => parentPid);
  const found: number[] = [];
  const open = [root];
  const seen = new Set(open);
  while (open.length) {
    for (const child of children.get(open.pop() as number) ?? []) {
      if (seen.has(child.pid)) continue;
      seen.add(child.pid);
      open.push(child.pid);
      if (child.command.includes(command)) found.push(child.pid);
    }
  }
  return found;
}

async function listProcesses(): Promise<ProcessEntry[]> {
  if (process.platform === 'win32') return listWindowsProcesses();
  const { stdout } = await run('ps', ['-A', '-ww', '-o', 'pid=,ppid=,args='], { maxBuffer: 64 * 1024 * 1024 });
  return stdout.split('\n').flatMap((line) => {
    const [, pid, parentPid, command] = /^\s*(\d+)\s+(\d+)\s+(.*)$/.exec(line) ?? [];
    return command === undefined ? [] : [{ pid: Number(pid), parentPid: Number(parentPid), command }];
  });
}

async function listWindowsProcesses(): Promise<ProcessEntry[]> {
  const query =
    'Get-CimInstance Win32_Process | Select-Object ProcessId,ParentProcessId,CommandLine | ConvertTo-Json -Compress';
  const { stdout } = await run('powershell.exe', ['-NoProfile', '-Command', query], { maxBuffer: 64 * 1024 * 1024 });
  const rows = JSON.parse(stdout) as { ProcessId: number; ParentProcessId: number; CommandLine: string | null }[];
  return rows.map((row) => ({ pid: row.ProcessId, parentPid: row.ParentProcessId, command: row.CommandLine ?? '' }));
}

export async function killDescendantsRunning(command: string): Promise<void> {
  for (const pid of descendantsRunning(await listProcesses(), process.pid, command)) {
    try {
      process.kill(pid, 'SIGTERM');
    } catch (error) {
      // The process may have ended since it was listed.
      if ((error as NodeJS.ErrnoException).code !== 'ESRCH') throw error;
    }
  }
}
