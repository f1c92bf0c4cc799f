import { spawn, type ChildProcess } from 'node:child_process';

/** Windows has none; there a family is found by its parents. */
export const hasGroups: boolean = process.platform !== 'win32';

/** Reaches a process that leads a group, and all that it has started. Windows only knows how to kill them. */
export function signalFamily(child: ChildProcess, signal: NodeJS.Signals): void {
  if (child.pid === undefined) return;
  try {
    if (hasGroups) process.kill(-child.pid, signal);
    else if (child.exitCode === null) {
      const words = ['/pid', String(child.pid), '/t', '/f'];
      spawn('taskkill', words, { stdio: 'ignore', windowsHide: true }).on('error', () => child.kill(signal));
    }
  } catch {
    // All of them have ended already.
  }
}
