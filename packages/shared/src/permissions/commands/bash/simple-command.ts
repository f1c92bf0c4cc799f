import type { CompiledBashPattern, ValidationReason } from '../types.ts';
import type { ShellWord } from './words.ts';

/** One program with its arguments; redirections are judged apart. */
export interface SimpleCommand {
  /** Empty for a command that only redirects. */
  name: string;
  words: readonly ShellWord[];
  /** What the patterns are tested against. */
  text: string;
}

export type CommandJudge = (command: SimpleCommand) => ValidationReason | undefined;

/** These make a command run or write something, whatever a pattern says about its name. */
const DANGEROUS_COMMAND_ARGS: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  ['find', new Set('-exec -execdir -ok -okdir -delete -fprint -fprint0 -fprintf -fls'.split(' '))],
]);
const AWK_COMMANDS: ReadonlySet<string> = new Set(['awk', 'gawk', 'mawk', 'nawk']);
const DANGEROUS_AWK: readonly RegExp[] = [/\bsystem\s*\(/i, /\|\s*getline\b/i, /\bprintf?\b.*\|\s*["'`]/i];

export function getDangerousAwkReason(commandParts: readonly string[]): string | undefined {
  const script = commandParts.slice(1).join(' ');
  return DANGEROUS_AWK.some((pattern) => pattern.test(script)) ? 'awk script runs commands' : undefined;
}

/** The last part of its path, as "/usr/bin/FIND" is still find, and so is "C:\\bin\\find.exe". */
export const commandBaseName = (name: string): string =>
  name
    .slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1)
    .toLowerCase()
    .replace(/\.(?:exe|cmd|bat|com)$/, '');

export function hasDangerousArguments(words: readonly string[]): boolean {
  const base = commandBaseName(words[0] ?? '');
  const dangerous = DANGEROUS_COMMAND_ARGS.get(base);
  if (dangerous && words.some((word) => dangerous.has(word))) return true;
  return AWK_COMMANDS.has(base) && getDangerousAwkReason(words) !== undefined;
}

/** A pattern without a letter that rules it out may find a file named "--help". */
const MAY_BECOME_HELP = /^[*?help-]*(?:\[|$)/;

/** Behind any of git's commands "--help" means `git help`, which starts a manual's viewer or a browser. */
function opensManual({ name, words }: SimpleCommand): boolean {
  if (commandBaseName(name) !== 'git') return false;
  const isFolder = (index: number) => words[index - 1]?.value === '-C';
  const action = words.findIndex(({ value }, index) => index > 0 && !value.startsWith('-') && !isFolder(index));
  const next = words[action + 1];
  return next !== undefined && (next.isPattern ? MAY_BECOME_HELP.test(next.value) : next.value === '--help');
}

export function isReadOnly(
  command: SimpleCommand,
  patterns: readonly CompiledBashPattern[],
  deniedPatterns: readonly CompiledBashPattern[],
): boolean {
  if (hasDangerousArguments(command.words.map(({ value }) => value)) || opensManual(command)) return false;
  if (deniedPatterns.some(({ regex }) => regex.test(command.text))) return false;
  const folder = /^[^./~][^/]*(?=\/)/.exec(command.name)?.[0];
  return patterns.some(
    ({ regex }) =>
      regex.test(command.text) &&
      // "^ls\b" means the program, and not what lies in a folder of that name: "ls/../evil.sh".
      !(folder !== undefined && regex.test(folder + command.text.slice(command.words[0]?.text.length))),
  );
}

export const unsafeCommand = ({ text }: SimpleCommand): ValidationReason => ({ type: 'unsafe_command', command: text });
