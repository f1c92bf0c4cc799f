import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { isPathWithinDirectory } from './path-security.ts';
import { plainVariablesOf } from './plain-variables.ts';
import { runChild, type ChildOptions, type ChildOutcome, type CommandLine } from './run-child.ts';
import { createScriptRuntimeEnv } from './sandbox-env.ts';
import type { SessionGuard } from './session-guard.ts';

export interface Script {
  language: string;
  script: string;
}

/** For such a script uv makes a virtual environment, which takes links and mostly the network. */
export const declaresPackages = ({ language, script }: Partial<Record<keyof Script, unknown>>): boolean =>
  language === 'python3' && /^# \/\/\/ script\s*$/m.test(String(script));

/** The time alone doesn't keep apart two calls of one message. */
export const uniqueStamp = (): string => `${Date.now()}-${randomUUID().slice(0, 8)}`;

/** What is wrong with the first input file that can't be used. */
export function findInputProblem(
  inputFiles: string[],
  sessionPath: string,
  allowed: { folders: string[]; name: string },
): string | undefined {
  for (const file of inputFiles) {
    const path = resolve(sessionPath, file);
    if (!allowed.folders.some((folder) => isPathWithinDirectory(path, folder))) {
      return `inputFile must be within the ${allowed.name} directory. Got: ${file}`;
    }
    if (!existsSync(path)) return `input file not found: ${file}`;
  }
  return undefined;
}

/** The file exists only while `use` runs. */
export async function withScriptFile<Result>(
  { language, script }: Script,
  folder: string,
  namePrefix: string,
  use: (path: string) => Promise<Result>,
): Promise<Result> {
  const path = join(folder, `${namePrefix}-${uniqueStamp()}${language === 'python3' ? '.py' : '.js'}`);
  await writeFile(path, script, { flag: 'wx', mode: 0o600 });
  try {
    return await use(path);
  } finally {
    await rm(path, { force: true }).catch(() => {});
  }
}

const NO_PYTHON = /No interpreter found for Python/;
const NO_PYTHON_NOTE =
  'Python 3.12 is not installed, and it cannot be downloaded from inside the sandbox. ' +
  'Ask the user to run "uv python install 3.12" once, or write the script for node.';

const NO_LINK = /symlink[^]*Operation not permitted|EPERM[^]*symlink/i;
const NO_LINK_NOTE =
  'An isolated script can make no links, and so no virtual environment. In Python leave out the "# /// script" block ' +
  'and use the standard library.';

const READ_ONLY = /EROFS|Read-only file system|Operation not permitted/i;
const readOnlyNote = (folders: string[]) =>
  `An isolated script can only read a folder that holds a repository or a link: ${folders.join(', ')}`;

export interface ScriptRun extends Omit<ChildOptions, 'cwd' | 'env'> {
  language: string;
  dataPath: string;
  /** Given when the command line is an isolated one. */
  guard?: SessionGuard;
}

/** Runs a script in the data folder. The notes are for the agent, about what the isolation did to it. */
export async function runScript(
  line: CommandLine,
  { language, dataPath, guard, ...limits }: ScriptRun,
): Promise<ChildOutcome & { notes: string[] }> {
  const settings = { language, dataDir: dataPath, isIsolated: guard !== undefined };
  const env = createScriptRuntimeEnv(settings, guard ? plainVariablesOf(process.env) : process.env);
  const isIsolatedPython = guard && language === 'python3';
  // A download would only use up the time limit.
  if (isIsolatedPython) env.UV_PYTHON_DOWNLOADS = 'never';
  const run = () => runChild(line, { ...limits, cwd: dataPath, env });
  if (!guard) return { ...(await run()), notes: [] };
  const outcome = await guard.watch(run);
  if (isIsolatedPython && NO_PYTHON.test(outcome.stderr)) outcome.notes.push(NO_PYTHON_NOTE);
  if (NO_LINK.test(outcome.stderr)) outcome.notes.push(NO_LINK_NOTE);
  if (guard.readOnly.length > 0 && READ_ONLY.test(outcome.stderr)) outcome.notes.push(readOnlyNote(guard.readOnly));
  return outcome;
}
