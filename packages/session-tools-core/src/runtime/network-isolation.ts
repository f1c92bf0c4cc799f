import { canRun, notIsolated, type IsolationResult } from './isolation.ts';

/** For machines on which the file system's wrapper can't cut the network off as well. It takes root's rights. */
export function applyNetworkIsolation(command: string, args: string[]): IsolationResult {
  if (process.platform !== 'linux' || !canRun('unshare', ['-n', 'true'])) return notIsolated(command, args);
  return { status: 'enforced', backend: 'unshare', command: 'unshare', args: ['-n', '--', command, ...args] };
}
