import { parse } from 'unbash';
import { debug } from '../../../utils/debug.ts';
import type { CommandValidationResult, CompiledBashPattern, ValidationReason, WriteExemption } from '../types.ts';
import { CHECK_TIME_MS, OutOfTimeError, withinTime } from '../within-time.ts';
import { isReadOnly } from './read-only.ts';
import { unsafeCommand, type CommandJudge, type SimpleCommand } from './simple-command.ts';
import { checkScript } from './walk.ts';
import { messageOf } from '../../../utils/message-of.ts';

export { isReadOnly } from './read-only.ts';
export {
  commandBaseName,
  hasDangerousArguments,
  LINE_START,
  toCommand,
  unsafeCommand,
  type CommandJudge,
  type SimpleCommand,
} from './simple-command.ts';
export { behindRun, behindTimeout } from './simpler-form.ts';
export type { ShellWord } from './words.ts';

/** Allows a line only when each of its commands is known to change nothing. Never throws. */
export function validateBashCommand(
  command: string,
  patterns: readonly CompiledBashPattern[],
  deniedPatterns: readonly CompiledBashPattern[] = [],
  mayWriteTo?: WriteExemption,
): CommandValidationResult {
  preparePatterns(patterns);
  preparePatterns(deniedPatterns);
  const judge: CommandJudge = (simple) =>
    isReadOnly(simple, patterns, deniedPatterns) ? undefined : unsafeCommand(simple);
  return judgeCommandLine(command, judge, mayWriteTo);
}

const prepared = new WeakSet<readonly CompiledBashPattern[]>();

/** Translated at their first uses, dozens of patterns would use up the first command's time. */
export function preparePatterns(patterns: readonly CompiledBashPattern[]): void {
  if (prepared.has(patterns)) return;
  prepared.add(patterns);
  parse('ls "$(pwd)" | cat');
  for (const { regex } of patterns) for (let use = 0; use < 3; use++) regex.test('');
}

/** The same strict reading of a line, with a judgement of one's own about each of its commands. */
export function judgeCommandLine(
  command: string,
  judge: CommandJudge,
  mayWriteTo?: WriteExemption,
): CommandValidationResult {
  const reason = findReason(command, () => judge, mayWriteTo);
  return reason ? { allowed: false, reason } : { allowed: true };
}

/**
 * With a second judge, who hears of the commands that passed the first, one after the other, and may look at the disk.
 * A slow drive would use up the time for the reading, which would then begin again and again.
 */
export function followCommandLine(
  command: string,
  judge: CommandJudge,
  look: CommandJudge,
  mayWriteTo?: WriteExemption,
): CommandValidationResult {
  let passed: SimpleCommand[] = [];
  const makeJudge = (): CommandJudge => {
    passed = [];
    return (simple) => {
      const finding = judge(simple);
      if (!finding) passed.push(simple);
      return finding;
    };
  };
  const later = findReason(command, makeJudge, mayWriteTo);
  if (!later?.isUndecided) {
    for (const simple of passed) {
      const reason = look(simple);
      if (reason) return { allowed: false, reason };
    }
  }
  return later ? { allowed: false, reason: later } : { allowed: true };
}

/** No line that only reads is that long, and reading a longer one would be felt. */
const MAX_LENGTH = 20_000;

function findReason(
  command: string,
  makeJudge: () => CommandJudge,
  mayWriteTo?: WriteExemption,
): ValidationReason | undefined {
  if (command.length > MAX_LENGTH) return { type: 'parse_error', error: 'the command is too long to check' };
  try {
    return withinTime(CHECK_TIME_MS, () => checkLine(command, makeJudge(), mayWriteTo));
  } catch (error) {
    debug('[BashValidator] Parse error:', error);
    const reason: ValidationReason = {
      type: 'parse_error',
      error: messageOf(error),
    };
    return error instanceof OutOfTimeError ? { ...reason, isUndecided: true } : reason;
  }
}

function checkLine(command: string, judge: CommandJudge, mayWriteTo?: WriteExemption): ValidationReason | undefined {
  const script = parse(command);
  // The parser mends what it can't read, and a shell would read it otherwise.
  const errors = script.errors?.map(({ message }) => message) ?? [];
  // A shell joins the lines first, and may then find a variable, a descriptor or an operator that the parser missed.
  if (/[^ \t]\\\n/.test(command)) errors.push('a continued line needs a blank before its backslash');
  if (/(?<![^\s;&|()])\d+&>/.test(command)) errors.push('zsh leaves out a number before "&>"');
  // Some programs cut these off before the shell gets the line, and some don't.
  if (trimBlanks(command) !== command.trim()) errors.push('the line begins or ends with an unusual blank');
  if (command.endsWith('\\')) errors.push('the line ends with a backslash');
  if (errors.length > 0) return { type: 'parse_error', error: errors.join('; ') };
  return checkScript(script, command, { judge, mayWriteTo });
}

/** Only what a shell takes for blank: to it a no-break space is a letter, and a "#" behind one begins no comment. */
export function trimBlanks(command: string): string {
  const isBlank = (index: number) => ' \t\n'.includes(command.charAt(index));
  let [start, end] = [0, command.length];
  while (start < end && isBlank(start)) start++;
  while (start < end && isBlank(end - 1)) end--;
  return command.slice(start, end);
}

/** NUL ends a text in C, so a program would see less than was checked. */
export function hasControlCharacters(command: string): { char: string; explanation: string } | undefined {
  return command.includes('\0')
    ? { char: '\\0', explanation: 'Null byte can truncate strings unexpectedly' }
    : undefined;
}
