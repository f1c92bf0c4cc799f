import type { ValidationReason } from '../types.ts';
import type { ShellWord } from './words.ts';

/** One program with its arguments; redirections are judged apart. */
export interface SimpleCommand {
  /** Empty for a command that only redirects. */
  name: string;
  words: readonly ShellWord[];
  /** What the patterns are tested against. */
  text: string;
  /** The commands before it in its pipeline, whose output it may take for instructions. A file counts as "cat file". */
  fedBy?: () => readonly SimpleCommand[];
  /** Those of which one was the last in the same shell before it; `LINE_START` where it may be the first. */
  after?: Iterable<SimpleCommand>;
}

export const toCommand = (words: readonly ShellWord[]): SimpleCommand => ({
  name: words[0]?.value ?? '',
  words,
  text: words.map(({ text }) => text).join(' '),
});

export const LINE_START: SimpleCommand = toCommand([]);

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

export const unsafeCommand = ({ text }: SimpleCommand): ValidationReason => ({ type: 'unsafe_command', command: text });
