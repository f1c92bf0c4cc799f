/*
 * Recognizes shell commands that do nothing but read one file, and tells which file and, where the
 * command fixes them, which lines. A command is first tried as PowerShell, then parsed as a shell
 * script of one simple command; a shell started with `-c` is unwrapped and its script goes through
 * the same steps. Whatever fits no known shape gives null.
 */
import { parse } from 'unbash';
import { extractPowerShellReadTarget, looksLikePowerShell } from '../../permissions/commands/powershell/index.ts';

/** A shell command that only reads one file. */
export interface ReadCommandInfo {
  filePath: string;
  /**
   * Counted from 1, with the end line included; both are absent when the whole file is read or the
   * range is unknown.
   */
  startLine?: number;
  endLine?: number;
  originalCommand: string;
}

type ReadRange = Omit<ReadCommandInfo, 'originalCommand'>;

export const SHELL_EXECUTABLES: ReadonlySet<string> = new Set([
  '/bin/zsh',
  '/bin/bash',
  '/bin/sh',
  'zsh',
  'bash',
  'sh',
]);

export const READ_COMMANDS: Readonly<Record<string, (args: string[]) => ReadRange | null>> = {
  cat: (args) => (args.length === 1 && !args[0]?.startsWith('-') ? { filePath: args[0] as string } : null),
  head: (args) => {
    const shape = countAndFile(args);
    return shape && { filePath: shape.filePath, startLine: 1, endLine: shape.count };
  },
  tail: (args) => {
    const shape = countAndFile(args);
    // No lines are given, since where the tail starts depends on the file's length.
    return shape && { filePath: shape.filePath };
  },
  sed: ([flag, pattern = '', filePath]) => {
    const lines = /^'?(\d+)(?:,(\d+))?p'?$/.exec(pattern);
    if (flag !== '-n' || !lines || !filePath) return null;
    return { filePath, startLine: Number(lines[1]), endLine: Number(lines[2] ?? lines[1]) };
  },
};

/** `-n 20 file` or `-20 file`. */
function countAndFile(args: string[]): { count: number; filePath: string } | null {
  const [flag = '', second = '', third] = args;
  // `-20 notes.txt` gives 20, while `-n20 notes.txt` leaves "n20", which is no number, and so
  // null.
  const [count, filePath] = flag === '-n' ? [second, third] : args.length === 2 ? [flag.replace(/^-/, ''), second] : [];
  const lines = Number.parseInt(count ?? '', 10);
  if (!filePath || !flag.startsWith('-') || Number.isNaN(lines) || lines < 0) return null;
  return { count: lines, filePath };
}

/** The words of a script that is exactly one simple command. */
function simpleCommand(script: string): { name: string; args: string[] } | null {
  const { commands, errors } = parse(script);
  const command = commands[0]?.command;
  if (errors?.length || commands.length !== 1 || command?.type !== 'Command' || !command.name) return null;
  // A redirection writes somewhere, and a variable in front changes what runs.
  if (command.redirects.length > 0 || command.prefix.length > 0) return null;
  return {
    name: command.name.value,
    args: command.args.map((word) => (word.type === 'Word' ? word.value : word.text)),
  };
}

function innerCommand(args: string[]): string | undefined {
  const index = args.findIndex((arg, at) => /^-(?:.*c)$/.test(arg) && args[at + 1] !== undefined);
  return index < 0 ? undefined : args[index + 1];
}

/** Never fails: what can't be parsed for certain is no read. */
export function parseReadCommand(command: string): ReadCommandInfo | null {
  try {
    const target = looksLikePowerShell(command) ? extractPowerShellReadTarget(command) : undefined;
    if (target) return { filePath: target, originalCommand: command };
    const simple = simpleCommand(command);
    if (!simple) return null;
    if (SHELL_EXECUTABLES.has(simple.name)) {
      // For `bash -lc 'cat a.txt'` the inner script names the file, but the outer command is
      // reported. Without a script, the empty string parses to no command and gives null.
      const inner = parseReadCommand(innerCommand(simple.args) ?? '');
      return inner && { ...inner, originalCommand: command };
    }
    // The own-key check keeps a command called `constructor` from reaching a method that the table
    // inherits from Object.
    const range = Object.hasOwn(READ_COMMANDS, simple.name) ? READ_COMMANDS[simple.name]?.(simple.args) : null;
    return range ? { ...range, originalCommand: command } : null;
  } catch {
    return null;
  }
}
