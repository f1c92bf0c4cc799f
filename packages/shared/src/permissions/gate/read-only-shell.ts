import { mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findWrapper, withoutGuardedFiles } from '@velto/session-tools-core/runtime/filesystem-isolation';
import { isSnap } from '@velto/session-tools-core/runtime/isolation';
import { isPlainVariable } from '@velto/session-tools-core/runtime/plain-variables';
import { behindTimeout, isReadOnly, judgeCommandLine, preparePatterns, type SimpleCommand } from '../commands/index.ts';
import type { CompiledBashPattern } from '../rules/permissions-merge.ts';
import { needsWalls } from '../rules/permissions-patterns.ts';
import { getShellSafetyEnv } from './mode-shell-environment.ts';
import { PLAIN_COMMANDS, searchesFolders } from './program-names.ts';
import { guardGit } from './unconfined-git.ts';

const FUNCTION = 'read_only';

const quote = (word: string) => (/^[\w/=-]+$/.test(word) ? word : `'${word.replaceAll("'", String.raw`'\''`)}'`);
const octal = (bytes: Uint8Array) => Array.from(bytes, (byte) => `\\${byte.toString(8).padStart(3, '0')}`).join('');

/**
 * Whoever has a file open can open it again for writing, through /proc and past every wall. So a file that the line
 * gives as input comes through a pipe. A program that stops reading early has not failed, also where `pipefail` is set.
 */
const HAS_NO_FILE = '[ /dev/stdin -ef /dev/null ] || [ -p /dev/stdin ] || [ -S /dev/stdin ]';

/** With the others "jq -n env" would show keys. */
const passedVariables = () =>
  Object.keys({ ...process.env, ...getShellSafetyEnv(process.env) })
    .filter(isPlainVariable)
    .map((name) => `\${${name}+"${name}=$${name}"}`);

const IS_WRITE = process.platform === 'darwin' ? 'Operation not permitted' : 'Read-only file system';
const WAY_TO_ASK =
  'Nobody was asked about this, so it could change nothing. If it is to write, put "env" before the program, and the user is asked.';

/** Only the program knows whether it writes. When it has failed at that, the model learns how the user can allow it. */
const tellWayToAsk = (run: string) =>
  [
    `local said code=0; { said=$({ ${run}; } 2>&1 >&3) || code=$?; } 3>&1;`,
    `[ -z "$said" ] || printf '%s\\n' "$said" >&2;`,
    `case $code$said in 0*) ;; *'${IS_WRITE}'*) echo '${WAY_TO_ASK}' >&2;; esac; return $code`,
  ].join(' ');

/**
 * A shell function that runs a program where it can change nothing, or undefined where this machine has no such place.
 */
function defineWalls(mayAsk: boolean): string | undefined {
  // The one place in there that takes files. Bubblewrap makes a /dev of its own, which is gone with the program.
  const isMac = process.platform === 'darwin';
  const scratch = isMac ? join(tmpdir(), 'velto-reading') : '/dev/shm';
  if (isMac) mkdirSync(scratch, { recursive: true });
  const walls = findWrapper('/', { writable: isMac ? [scratch] : [], includeNetworkDeny: true });
  if (!walls) return undefined;
  const { backend, args, descriptorInput } = walls;
  const filter = descriptorInput ? ` 3< <(printf '${octal(descriptorInput)}')` : '';
  const settings = [
    `TMPDIR=${scratch}`,
    // Else `tellWayToAsk` wouldn't know what has gone wrong.
    'LC_MESSAGES=C',
    // Git's filter for large files copies each one that it compares. A file monitor can be neither reached nor started.
    `GIT_CONFIG_PARAMETERS='lfs.storage=${scratch}' 'core.fsmonitor='`,
  ];
  const environment = [...passedVariables(), ...settings.map(quote)].join(' ');
  // The walls themselves are a program whose environment can be read inside them.
  const run = `(exec -c ${[backend, ...args].map(quote).join(' ')} env ${environment} "$@"${filter})`;
  return `${FUNCTION}() { if ${HAS_NO_FILE}; then ${mayAsk ? tellWayToAsk(run) : run}; else { command cat; :; } | ${FUNCTION} "$@"; fi; }`;
}

export const isConfined = (line: unknown): boolean => String(line).startsWith(`${FUNCTION}()`);

/** The programs of a line by name: what may run behind walls, what may only run there, and what runs as it stands. */
function sortPrograms(line: string, shipped: readonly CompiledBashPattern[]) {
  preparePatterns(shipped);
  const sure = shipped.filter((pattern) => !needsWalls(pattern));
  const [reading, bound, free] = [new Set<string>(), new Set<string>(), new Set<string>()];
  const note = (command: SimpleCommand) => {
    const program = behindTimeout(command);
    const isShipped = /^[\w-]+$/.test(command.name) && isReadOnly(command, shipped, []);
    if (isShipped && !isReadOnly(command, sure, [])) bound.add(command.name);
    if (!isShipped) free.add(command.name);
    else if (!PLAIN_COMMANDS.has(program.name) || searchesFolders(program)) reading.add(command.name);
    return undefined;
  };
  const { allowed: isRead } = judgeCommandLine(line, note, () => true);
  return { isRead, reading, bound, free };
}

/**
 * Programs of which a line needs one use to be free, while only walls would hold another: "npm install && npm ls". The
 * walls are for all uses or for none. Undefined for a line that can't be read.
 */
export function findOpenPrograms(
  line: string,
  shipped: readonly CompiledBashPattern[],
): ReadonlySet<string> | undefined {
  const { isRead, bound, free } = sortPrograms(line, shipped);
  return isRead ? new Set([...bound].filter((name) => free.has(name))) : undefined;
}

/**
 * The line as it runs when nobody was asked about it. What it starts because of the shipped rules can change nothing,
 * not even through a repository's settings or an option that the rules have missed. What a rule of the user's or an
 * approval allows beyond that may need to write, and runs as it stands, with all that the line starts of the same
 * program.
 *
 * Functions take the programs' names, so the line itself stays as it is: the SDK looks in its text for the last
 * program, to know whether its exit code is a failure or means that nothing was found.
 */
export function confineReading(
  line: string,
  shipped: readonly CompiledBashPattern[],
  { hasAskedAboutOpen = false } = {},
): string {
  const walls = defineWalls(hasAskedAboutOpen);
  const { isRead, reading, bound, free } = sortPrograms(line, shipped);
  // The line could be read a moment ago, so time has run out.
  if (!isRead) throw new Error('The machine is too busy to read the line. Try it again.');
  // Without walls only git is left to guard: of the programs in the rules, no other starts what the files that it reads
  // name.
  const canConfine = (name: string) => !free.has(name) && (walls ? !isSnap(name) : name === 'git');
  const open = [...bound].find((name) => !canConfine(name) && !(hasAskedAboutOpen && free.has(name)));
  if (open)
    throw new Error(`Run this use of ${open} in a line of its own, where it can be kept from changing anything.`);
  // Not "name() {", in which a shell would replace the user's alias of that name.
  const functions = [...reading].filter(canConfine).map((name) => `function ${name} { ${FUNCTION} ${name} "$@"; }`);
  if (functions.length === 0) return line;
  return `${[walls ?? `${FUNCTION}() ${guardGit()}`, ...functions].join('; ')}\n${line}`;
}

/** These have no program of their own. */
const IN_SHELL = /^(?:cd|pushd|popd|dirs|set|type|command|ulimit)$/;

/**
 * The line as it runs in Execute. To the programs in it that only read, the user's keys don't exist, where they may come
 * upon them: the given ones, and those of which the rules don't know what they open. Others may need more rights than
 * they would have there, or make a copy that has to be whole.
 */
export function hideSecrets(
  line: string,
  readers: ReadonlySet<string>,
  shipped: readonly CompiledBashPattern[],
): string {
  const { isRead, bound, free } = sortPrograms(line, shipped);
  const canHide = (name: string) => !free.has(name) && !IN_SHELL.test(name) && !isSnap(name);
  const names = [...new Set([...readers, ...bound])].filter(canHide);
  const walls = isRead && names.length > 0 && withoutGuardedFiles({ command: 'env', args: [] });
  if (!walls) return line;
  const run = [walls.command, ...walls.args].map(quote).join(' ');
  const functions = names.map((name) => `function ${name} { ${FUNCTION} ${name} "$@"; }`);
  return `${[`${FUNCTION}() { ${run} "$@"; }`, ...functions].join('; ')}\n${line}`;
}
