import type { ChildProcess } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { onAgentProcess, startAgentProcess } from '@velto/session-tools-core/runtime/agent-processes';
import { FORGET_USER_NAMES, SHELL_SETUP_FILE } from '../../../permissions/gate/program-names.ts';

const PREFIX = 'velto-cc-';
const OUR_NAME = new RegExp(`^${PREFIX}\\w{6}$`);
const PATIENCE_MS = 2000;

/**
 * The executable never tidies up its temporary files, so it gets a folder that we remove. It is one for all processes,
 * since the output of a background task is read long after the process that wrote it has ended.
 */
let folder: string | undefined;
let noteFile: string | undefined;
const users = new Set<ChildProcess>();

/** Sockets are made in it, whose paths must be short; the one that macOS names is not. */
const parentFolder = () => process.env.CLAUDE_CODE_TMPDIR || (process.platform === 'darwin' ? '/tmp' : tmpdir());

/** The executable puts the text of one file before every command, and the user may have named one. */
function userSetup(): string {
  const file = process.env.CLAUDE_ENV_FILE;
  return file && existsSync(file) ? readFileSync(file, 'utf8') : '';
}

function ensureFolder(): string {
  // The system clears old temporary files, also under an application that runs for weeks. A running agent then makes
  // the folder anew for its own, but not the file without which commands see the user's aliases.
  if (!folder || !existsSync(folder)) {
    folder = mkdtempSync(join(parentFolder(), PREFIX));
    if (noteFile) writeFileSync(noteFile, folder);
  }
  const setupFile = join(folder, SHELL_SETUP_FILE);
  if (!existsSync(setupFile)) writeFileSync(setupFile, `${FORGET_USER_NAMES}${userSetup()}`);
  return folder;
}

function tryFolder(): string | undefined {
  try {
    return ensureFolder();
  } catch {
    // The executable says itself what is wrong with the temporary folder, once it needs one.
    return folder && existsSync(folder) ? folder : undefined;
  }
}

const variablesFor = (path: string | undefined): Record<string, string> =>
  path ? { CLAUDE_CODE_TMPDIR: path, CLAUDE_ENV_FILE: join(path, SHELL_SETUP_FILE) } : {};

/** Starts a process of the executable, with the variables that lead it to the folder. */
export function startInTemporaryFolder<T>(start: (env: Record<string, string>) => T): T {
  const path = tryFolder();
  const stopListening = onAgentProcess((child) => {
    users.add(child);
    for (const end of ['exit', 'error']) child.once(end, () => users.delete(child));
  });
  try {
    return startAgentProcess(() => start(variablesFor(path)));
  } finally {
    stopListening();
  }
}

/** Notes the folder in this file from now on. Returns what removes the folder that a killed run has noted there. */
export function noteTemporaryFolderIn(file: string): () => Promise<void> {
  noteFile = file;
  const left = existsSync(file) ? readFileSync(file, 'utf8') : '';
  return async () => {
    if (left !== folder && OUR_NAME.test(basename(left))) await rm(left, { recursive: true, force: true });
  };
}

/** For the end of a run. Processes that are still ending go first, or they would write it anew. */
export async function removeTemporaryFolder(): Promise<void> {
  const paths = [folder, noteFile];
  folder = noteFile = undefined;
  const ends = [...users].map((child) => new Promise((resolve) => child.once('exit', resolve).kill()));
  await Promise.race([Promise.all(ends), wait(PATIENCE_MS, undefined, { ref: false })]);
  for (const child of users) child.kill('SIGKILL');
  for (const path of paths) if (path) rmSync(path, { recursive: true, force: true, maxRetries: 3 });
}
