/*
 * Runs a script that the model has written, to turn input files into one output file in the
 * session's data folder. handleTransformData checks the paths and puts the script into a temporary
 * file, run builds the command line and words the answer, and runConfined decides by permission
 * mode how tightly the script is held. Paths are checked before anything starts. Refusals, failed
 * scripts and a missing output file all come back as error responses.
 */
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { resolve } from 'node:path';
import { z } from 'zod';
import { errorResponse, errorText, successResponse, type ToolResult } from '../response.ts';
import { applyFilesystemIsolation, canIsolateScripts, withoutGuardedFiles } from '../runtime/filesystem-isolation.ts';
import { isPathWithinDirectoryForCreation } from '../runtime/path-security.ts';
import { resolveScriptRuntime } from '../runtime/resolve-script-runtime.ts';
import type { ChildOutcome, CommandLine } from '../runtime/run-child.ts';
import {
  declaresPackages,
  findInputProblem,
  runScript,
  withScriptFile,
  type Script,
  type ScriptRun,
} from '../runtime/script-run.ts';
import { guardSession } from '../runtime/session-guard.ts';
import type { SessionToolContext } from '../types.ts';
import { scriptLanguage } from './fields.ts';

const TRANSFORM_DATA_TIMEOUT_MS = 30_000;
const MAX_FAILURE_CHARS = 2000;
/**
 * Applies after a run that ended with 0: of 1200 characters the first 500 are shown. The output of
 * a failed run is limited only by maxOutputChars.
 */
const MAX_STDOUT_CHARS = 500;

type TransformContext = Pick<SessionToolContext, 'sessionId' | 'sessionPath' | 'dataPath' | 'getSessionInfo'> & {
  skillsPath?: string;
};

export const TransformDataSchema = z.object({
  language: scriptLanguage,
  script: z.string().describe('Reads its input files from the arguments and writes to the last argument'),
  inputFiles: z.array(z.string()).describe('Paths relative to the session folder, or absolute ones inside it'),
  outputFile: z.string().describe("File name in the session's data folder"),
});

type TransformArguments = z.output<typeof TransformDataSchema>;

type Limits = Pick<ScriptRun, 'language' | 'dataPath' | 'timeoutMs' | 'maxOutputChars'>;

/**
 * Nobody is asked before a confined script runs, and over the network it could change as much as on the disk. Where
 * nothing confines it, or it needs packages, Ask mode has shown it to the user.
 * Undefined when it must not run.
 */
async function runConfined(
  line: CommandLine,
  script: Script,
  { sessionPath, dataPath, getSessionInfo }: TransformContext,
  limits: Limits,
): Promise<Awaited<ReturnType<typeof runScript>> | undefined> {
  // Without session info the mode is undefined, and the script is then confined as in every mode
  // but the two named below.
  const mode = getSessionInfo?.()?.permissionMode;
  const canIsolate = canIsolateScripts();
  // This must come before the test for missing isolation, or Ask mode could not run scripts on a
  // machine that has none. In Ask mode a script without packages is still confined where that is
  // possible.
  if (mode === 'allow-all' || (mode === 'ask' && (declaresPackages(script) || !canIsolate))) {
    // Where the user's keys can't be hidden, or the program isn't installed, the plain line runs;
    // for a missing program that attempt tells the reason.
    return runScript(withoutGuardedFiles(line) ?? line, limits);
  }
  if (!canIsolate) return undefined;
  // The guard is used twice: its settings shape the walls, and the run itself receives it too. The
  // run has to happen inside this callback, where the guard is at hand.
  return guardSession(sessionPath, dataPath, (guard) => {
    const walls = { ...guard, includeNetworkDeny: true };
    return runScript(applyFilesystemIsolation(line.command, line.args, sessionPath, walls), { ...limits, guard });
  });
}

function describeFailure({ exitCode, timedOut, stdout, stderr }: ChildOutcome): string {
  // A timeout is named first, since whatever the script had printed by then would not explain the
  // end. Otherwise stderr goes before stdout.
  const reason = timedOut
    ? `Script timed out after ${TRANSFORM_DATA_TIMEOUT_MS / 1000}s and was killed`
    : stderr || stdout || 'Script exited with non-zero code';
  return `Script failed (exit code ${exitCode}):\n${reason}`;
}

async function run(context: TransformContext, args: TransformArguments, scriptFile: string): Promise<ToolResult> {
  const { sessionPath, dataPath } = context;
  const { language, inputFiles, outputFile } = args;
  const output = resolve(dataPath, outputFile);
  const { command, argsPrefix, source } = resolveScriptRuntime(language);
  // The script finds its inputs first and the output last, as the schema promises. With the
  // session in /s and its data in /s/data, "in.csv" and "out.json" become /s/in.csv and
  // /s/data/out.json. Absolute inputs stay as they are.
  const words = [...argsPrefix, scriptFile, ...inputFiles.map((file) => resolve(sessionPath, file)), output];
  const limits = { language, dataPath, timeoutMs: TRANSFORM_DATA_TIMEOUT_MS, maxOutputChars: MAX_FAILURE_CHARS };
  const outcome = await runConfined({ command, args: words }, args, context, limits);
  if (!outcome) {
    return errorResponse(
      'transform_data requires filesystem isolation in Explore mode, but no supported isolation backend is available ' +
        'on this platform/runtime. It runs in the other permission modes.',
    );
  }

  const withNotes = (...lines: string[]) => [...lines, ...outcome.notes].join('\n');
  if (outcome.exitCode !== 0) return errorResponse(withNotes(describeFailure(outcome)));
  const stdout = outcome.stdout.slice(0, MAX_STDOUT_CHARS);
  // An exit code of 0 is not enough: without the file the answer is an error, and stdout may tell
  // what the script did instead.
  if (!existsSync(output)) {
    return errorResponse(
      withNotes(`Script completed but output file was not created: ${outputFile}`, '', `Stdout: ${stdout}`),
    );
  }
  return successResponse(
    withNotes(
      `Output written to: ${output}`,
      `Runtime: ${command} (source: ${source})`,
      'Use this absolute path as the "src" value in your datatable, spreadsheet, html-preview, pdf-preview, or image-preview block.',
      ...(stdout.trim() ? ['Stdout:', stdout] : []),
    ),
  );
}

/** Runs a script that turns input files into one file in the session's data folder. */
export async function handleTransformData(context: TransformContext, args: TransformArguments): Promise<ToolResult> {
  const { sessionId, sessionPath, dataPath, skillsPath } = context;
  if (!sessionPath || !dataPath) return errorResponse('transform_data requires sessionPath and dataPath in context.');
  // First, since nothing lies inside a folder that isn't there.
  await mkdir(dataPath, { recursive: true });
  // Resolving comes first, so that "../notes.md" is judged by where it leads, which is outside the
  // data folder. An absolute path is judged in the same way.
  if (!isPathWithinDirectoryForCreation(resolve(dataPath, args.outputFile), dataPath)) {
    return errorResponse(`outputFile must be within the session data directory. Got: ${args.outputFile}`);
  }
  const folders = skillsPath ? [sessionPath, skillsPath] : [sessionPath];
  const problem = findInputProblem(args.inputFiles, sessionPath, { folders, name: 'session or skills' });
  if (problem) return errorResponse(problem);

  // The catch sits inside the callback, so whatever run throws has become an answer before
  // withScriptFile gets it back.
  return withScriptFile(args, tmpdir(), `velto-transform-${sessionId}`, (file) =>
    run(context, args, file).catch((error) => errorResponse(`Error running script: ${errorText(error)}`)),
  );
}
