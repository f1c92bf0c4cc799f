import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { debug } from '../../../utils/debug.ts';
import type { PowerShellParseResult } from './syntax-tree.ts';

const PROBE_TIMEOUT_MS = 5000;
const PARSE_TIMEOUT_MS = 10_000;
const MAX_OUTPUT_BYTES = 10 * 1024 * 1024;
const REMEMBERED_RESULTS = 50;

let validatorRoot: string | undefined;
/** Null: looked for and not there. */
let powerShellPath: string | null | undefined;
/** One decision asks several times about the same line, and every start of PowerShell is felt. */
const results = new Map<string, PowerShellParseResult>();

/** The folder that holds `powershell-parser.ps1`; each host sets it before its first session. */
export function setPowerShellValidatorRoot(dir: string): void {
  validatorRoot = dir;
  debug('[PowerShellValidator] Root set to:', dir);
}

export function getParserScriptPath(): string {
  if (validatorRoot === undefined) {
    throw new Error('PowerShell validator root not set. Call setPowerShellValidatorRoot() at startup.');
  }
  return join(validatorRoot, 'powershell-parser.ps1');
}

export function isPowerShellAvailable(): boolean {
  if (powerShellPath === undefined) {
    powerShellPath = candidates().find(answers) ?? null;
    debug(
      `[PowerShellValidator] ${powerShellPath ? `Found PowerShell: ${powerShellPath}` : 'PowerShell not available'}`,
    );
  }
  return powerShellPath !== null;
}

function candidates(): string[] {
  if (process.platform !== 'win32') return ['pwsh', 'powershell'];
  const system = process.env.SystemRoot || process.env.SYSTEMROOT || 'C:\\Windows';
  return ['pwsh', 'powershell', `${system}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`];
}

function answers(candidate: string): boolean {
  const run = spawnSync(`"${candidate}" -NoProfile -NonInteractive -Command "exit 0"`, {
    shell: true,
    stdio: ['ignore', 'pipe', 'pipe'],
    encoding: 'utf8',
    timeout: PROBE_TIMEOUT_MS,
  });
  // What isn't there says so at once; on a busy machine the first start takes long.
  return run.status === 0 || (run.error as NodeJS.ErrnoException | undefined)?.code === 'ETIMEDOUT';
}

/** Has PowerShell read the command without running it. */
export function parseCommand(command: string): PowerShellParseResult {
  if (!isPowerShellAvailable() || !powerShellPath) return { success: false, error: 'PowerShell not available' };
  const known = results.get(command);
  if (known) return known;
  const result = runParser(powerShellPath, getParserScriptPath(), command);
  // Such as a time-out on a busy machine: the next try may do better.
  if (!result.success) return result;
  const oldest = results.size >= REMEMBERED_RESULTS ? results.keys().next().value : undefined;
  if (oldest !== undefined) results.delete(oldest);
  results.set(command, result);
  return result;
}

function runParser(executable: string, script: string, command: string): PowerShellParseResult {
  // As Windows is set up, it runs no script that isn't let through.
  const start = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass'];
  const run = spawnSync(executable, [...start, '-File', script, '-Command', command], {
    stdio: ['ignore', 'pipe', 'pipe'],
    encoding: 'utf8',
    timeout: PARSE_TIMEOUT_MS,
    maxBuffer: MAX_OUTPUT_BYTES,
  });
  if (run.error) return { success: false, error: `Failed to spawn PowerShell: ${run.error.message}` };
  if (run.status !== 0 && !run.stdout) {
    return { success: false, error: run.stderr || `PowerShell exited with code ${run.status}` };
  }
  try {
    return JSON.parse(run.stdout) as PowerShellParseResult;
  } catch (error) {
    return { success: false, error: `Failed to parse PowerShell output: ${(error as Error).message}` };
  }
}
