/*
 * Finds an rtk program on PATH, checks its version and uses it to rewrite shell commands and to
 * report its savings. The lookup result is kept in module state and shared by the path, status and
 * gain functions until it is reset. Rewriting takes the path as an argument instead, so its caller
 * decides which rtk runs and whether one runs at all. All runs are synchronous and bounded by a
 * timeout, because the process waits while rtk works.
 */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';
import type { RtkGain } from '../../protocol/host.ts';
import { isRecord } from '../../utils/is-record.ts';
import { messageOf } from '../../utils/message-of.ts';

const SPAWN_TIMEOUT_MS = 200;
const VERSION_TIMEOUT_MS = 2000;
const GAIN_TIMEOUT_MS = 2000;
const REWRITE_EXIT_OK = 0;
const REWRITE_EXIT_ASK = 3;
const REQUIRED_MIN_VERSION = { major: 0, minor: 23, patch: 0 };

interface RtkStatus {
  /** Null when there is no rtk, or one that is too old. */
  path: string | null;
  version: string | null;
}

/**
 * `spawnSync` does not throw when the program cannot start or runs out of time; it reports that in
 * `error` and leaves `status` null.
 */
const run = (path: string, args: string[], timeout: number) =>
  spawnSync(path, args, { encoding: 'utf8', timeout, env: { ...process.env, RTK_TELEMETRY_DISABLED: '1' } });

let status: RtkStatus | undefined;

/** Looked for once; a newer rtk is seen after `resetRtkPathCache`. */
export function resolveStatus(): RtkStatus {
  // A failed search is remembered too, since it yields an object with a null path rather than
  // undefined.
  status ??= detect();
  return status;
}

export const resetRtkPathCache = (): void => void (status = undefined);
export const getRtkPath = (): string | undefined => resolveStatus().path ?? undefined;

export function getRtkStatus({ refresh = false }: { refresh?: boolean } = {}): RtkStatus {
  if (refresh) resetRtkPathCache();
  return resolveStatus();
}

function detect(): RtkStatus {
  const path = findOnPath();
  if (!path) return { path: null, version: null };
  // `stdout` is null if the program could not be started, and empty output also becomes null.
  const version = run(path, ['--version'], VERSION_TIMEOUT_MS).stdout?.trim() || null;
  return { path: version && meetsMinVersion(version) ? path : null, version };
}

function findOnPath(): string | undefined {
  const name = process.platform === 'win32' ? 'rtk.exe' : 'rtk';
  // Relative and empty PATH entries are dropped, so the current folder is not searched through
  // them. The first match is final: if it is too old, later folders are not tried.
  const folders = (process.env.PATH ?? '').split(delimiter).filter(isAbsolute);
  return folders.map((folder) => join(folder, name)).find((path) => existsSync(path));
}

export function meetsMinVersion(versionText: string): boolean {
  const match = /(\d+)\.(\d+)\.(\d+)/.exec(versionText);
  if (!match) return false;
  const [major, minor, patch] = match.slice(1).map(Number) as [number, number, number];
  const required = REQUIRED_MIN_VERSION;
  // The first part that differs decides: 1.0.0 passes on major, 0.22.9 fails on minor, and 0.23.0
  // gets as far as patch, where equal is enough.
  if (major !== required.major) return major > required.major;
  return minor === required.minor ? patch >= required.patch : minor > required.minor;
}

interface RewriteResult {
  modified: boolean;
  input: Record<string, unknown>;
}

/** Lets rtk replace a command by one whose output is shorter; whatever fails leaves the call as it was. */
export function rewriteBashWithRtk(
  toolName: string,
  input: Record<string, unknown>,
  rtkPath: string | undefined,
  excludeCommands: readonly string[],
  onDebug?: (message: string) => void,
  timeout = SPAWN_TIMEOUT_MS,
): RewriteResult {
  const unchanged = { modified: false, input };
  const { command } = input;
  if (toolName !== 'Bash' || !rtkPath || typeof command !== 'string' || !command) return unchanged;
  // Only the first word counts: with `git` excluded, " git status" is left alone but "sudo git
  // status" still goes to rtk.
  if (excludeCommands.includes(command.trim().split(/\s/, 1)[0] ?? '')) return unchanged;
  try {
    const result = run(rtkPath, ['rewrite', command], timeout);
    if (result.error) {
      onDebug?.(`[rtk] spawn failed: ${result.error.message}`);
      return unchanged;
    }
    // Both codes mean that the output is a usable command; with any other, the output is ignored.
    if (result.status !== REWRITE_EXIT_OK && result.status !== REWRITE_EXIT_ASK) return unchanged;
    const rewritten = result.stdout.trim();
    if (!rewritten || rewritten === command) return unchanged;
    onDebug?.(`[rtk] "${command}" → "${rewritten}"`);
    // A copy, so the caller's input keeps its command and other fields such as a timeout carry
    // over.
    return { modified: true, input: { ...input, command: rewritten } };
  } catch (error) {
    onDebug?.(`[rtk] unexpected error: ${messageOf(error)}`);
    return unchanged;
  }
}

export function getRtkGain(): RtkGain | null {
  const path = getRtkPath();
  if (!path) return null;
  try {
    const { status: exitCode, stdout } = run(path, ['gain', '--format', 'json'], GAIN_TIMEOUT_MS);
    // Output that is not JSON throws here and ends as null, like a failed run.
    const output: unknown = exitCode === 0 ? JSON.parse(stdout) : undefined;
    const summary = isRecord(output) ? output.summary : undefined;
    if (!isRecord(summary)) return null;
    const read = (field: string) => Number(summary[field] ?? 0);
    return {
      totalCommands: read('total_commands'),
      totalInput: read('total_input'),
      totalOutput: read('total_output'),
      totalSaved: read('total_saved'),
      avgSavingsPct: read('avg_savings_pct'),
      totalTimeMs: read('total_time_ms'),
      avgTimeMs: read('avg_time_ms'),
    };
  } catch {
    return null;
  }
}
