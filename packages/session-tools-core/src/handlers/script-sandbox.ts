/*
 * Runs a caller's script in a child process that must have both network and filesystem isolation,
 * and returns a report of its output. The handler checks the paths and prepares a folder for
 * scripts, then nests two wrappers: the outer one supplies the script file, the inner one the
 * guard from which the isolation is built. Inside them the command is wrapped, refused unless both
 * kinds are enforced, and run under limits on time and output.
 */
import { mkdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { z } from 'zod';
import { errorResponse, errorText, successResponse, type ToolResult } from '../response.ts';
import { applyFilesystemIsolation } from '../runtime/filesystem-isolation.ts';
import { applyNetworkIsolation, type IsolationResult } from '../runtime/isolation.ts';
import { isPathWithinDirectoryForCreation } from '../runtime/path-security.ts';
import { resolveScriptRuntime } from '../runtime/resolve-script-runtime.ts';
import type { CommandLine } from '../runtime/run-child.ts';
import { findInputProblem, runScript, withScriptFile } from '../runtime/script-run.ts';
import { guardSession, type SessionGuard } from '../runtime/session-guard.ts';
import type { SessionToolContext } from '../types.ts';
import { scriptLanguage } from './fields.ts';

const DEFAULT_TIMEOUT_MS = 5000;
const MAX_TIMEOUT_MS = 15_000;
const MAX_OUTPUT_CHARS = 20_000;

type SandboxContext = Pick<SessionToolContext, 'sessionId' | 'sessionPath' | 'dataPath'>;

export const ScriptSandboxSchema = z.object({
  language: scriptLanguage,
  script: z.string(),
  inputFiles: z
    .array(z.string())
    .optional()
    .describe('Files of the session folder; the script gets their paths as its arguments'),
  stdin: z.string().optional(),
  timeoutMs: z.number().optional().describe('5000 by default, at most 15000'),
});

export type SandboxArguments = z.output<typeof ScriptSandboxSchema>;

/**
 * The two results tell whether each kind is enforced, and `line` is what gets run. When one
 * backend covers both, all three are the same object.
 */
interface Isolation {
  network: IsolationResult;
  filesystem: IsolationResult;
  line: CommandLine;
}

/**
 * Tries a single wrapper for both kinds first. Failing that, the network wrapper goes around the
 * command that the filesystem wrapper returned, so the order is fixed. The descriptor input comes
 * from the filesystem step and has to be carried over to the final line.
 */
function isolate(command: string, args: string[], sessionPath: string, guard: SessionGuard): Isolation {
  const both = applyFilesystemIsolation(command, args, sessionPath, { ...guard, includeNetworkDeny: true });
  if (both.status === 'enforced') return { network: both, filesystem: both, line: both };
  const filesystem = applyFilesystemIsolation(command, args, sessionPath, guard);
  const network = applyNetworkIsolation(filesystem.command, filesystem.args);
  return { network, filesystem, line: { ...network, descriptorInput: filesystem.descriptorInput } };
}

const refuseWithout = (kind: string) =>
  errorResponse(
    `script_sandbox requires ${kind} isolation in all permission modes, ` +
      'but no supported isolation backend is available on this platform/runtime.',
  );

/**
 * Empty text gives no lines, so its heading disappears too. A text of 20,000 characters passes
 * whole; one of 20,001 loses its last character and gains the note.
 */
function section(name: string, text: string): string[] {
  if (!text) return [];
  const note = text.length > MAX_OUTPUT_CHARS ? ['', `[${name} truncated to ${MAX_OUTPUT_CHARS} characters]`] : [];
  return ['', `${name}:`, text.slice(0, MAX_OUTPUT_CHARS), ...note];
}

async function run(
  { sessionPath, dataPath }: SandboxContext,
  args: SandboxArguments,
  scriptFile: string,
  guard: SessionGuard,
) {
  const { language, inputFiles = [], stdin, timeoutMs = DEFAULT_TIMEOUT_MS } = args;
  const runtime = resolveScriptRuntime(language);
  // Input paths are made absolute against the session folder, so they hold whatever folder the
  // script starts in.
  const words = [...runtime.argsPrefix, scriptFile, ...inputFiles.map((file) => resolve(sessionPath, file))];
  const { network, filesystem, line } = isolate(runtime.command, words, sessionPath, guard);
  // Both checks stand before runScript, so a script that lacks either kind of isolation is never
  // started.
  if (network.status !== 'enforced') return refuseWithout('network');
  if (filesystem.status !== 'enforced') return refuseWithout('filesystem');

  // The time limit is kept between 1 and 15,000 ms: 0 becomes 1, 60,000 becomes 15,000, and
  // leaving it out gives 5000.
  const outcome = await runScript(line, {
    language,
    dataPath,
    guard,
    stdin,
    timeoutMs: Math.min(Math.max(timeoutMs, 1), MAX_TIMEOUT_MS),
    // One character more shows that the output was longer.
    maxOutputChars: MAX_OUTPUT_CHARS + 1,
  });
  // The canvas reads this layout.
  const report = [
    `exitCode: ${outcome.exitCode}`,
    `durationMs: ${outcome.durationMs}`,
    `timedOut: ${outcome.timedOut}`,
    'isolationPolicy: required-in-all-modes',
    `runtime: ${runtime.command} (source: ${runtime.source})`,
    `networkIsolation: ${network.status}`,
    `networkBackend: ${network.backend}`,
    `filesystemIsolation: ${filesystem.status}`,
    `filesystemBackend: ${filesystem.backend}`,
    ...section('stdout', outcome.stdout),
    ...section('stderr', [...outcome.notes, outcome.stderr].filter(Boolean).join('\n')),
  ].join('\n');
  // A script ended at its time limit has the exit code null, so it counts as a failure too, with
  // the full report.
  return outcome.exitCode === 0 ? successResponse(report) : errorResponse(report);
}

/** Runs a script without network and with writes confined to the session folder, or not at all. */
export async function handleScriptSandbox(context: SandboxContext, args: SandboxArguments): Promise<ToolResult> {
  const { sessionId, sessionPath, dataPath } = context;
  if (!sessionPath || !dataPath) return errorResponse('script_sandbox requires sessionPath and dataPath in context.');
  const problem = findInputProblem(args.inputFiles ?? [], sessionPath, { folders: [sessionPath], name: 'session' });
  if (problem) return errorResponse(problem);

  await mkdir(dataPath, { recursive: true });
  const folder = join(dataPath, '.sandbox-scripts');
  // An earlier script may have left a link here, and this write is the host's own.
  if (!isPathWithinDirectoryForCreation(folder, dataPath)) {
    return errorResponse(`Error running sandboxed script: ${folder} leads out of the session data directory.`);
  }
  // Must follow the check above: a recursive mkdir accepts an existing link to a folder without
  // complaint.
  await mkdir(folder, { recursive: true });
  // The catch sits inside the callback, so a failure of the guard or the run reaches
  // withScriptFile as an ordinary error result and not as a rejection.
  return withScriptFile(args, folder, `velto-sandbox-${sessionId}`, (file) =>
    guardSession(sessionPath, dataPath, (guard) => run(context, args, file, guard)).catch((error) =>
      errorResponse(`Error running sandboxed script: ${errorText(error)}`),
    ),
  );
}
