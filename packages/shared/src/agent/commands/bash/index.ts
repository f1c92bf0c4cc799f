import { parse } from 'unbash';
import { debug } from '../../../utils/debug.ts';
import type { CommandValidationResult, CompiledBashPattern, ValidationReason, WriteExemption } from '../types.ts';
import { CHECK_TIME_MS, withinTime } from '../within-time.ts';
import { isReadOnly, unsafeCommand, type CommandJudge } from './simple-command.ts';
import { checkScript } from './walk.ts';

export { commandBaseName, hasDangerousArguments, isReadOnly, type SimpleCommand } from './simple-command.ts';

/** Allows a line only when each of its commands is known to change nothing. Never throws. */
export function validateBashCommand(
  command: string,
  patterns: readonly CompiledBashPattern[],
  deniedPatterns: readonly CompiledBashPattern[] = [],
  mayWriteTo?: WriteExemption,
): CommandValidationResult {
  const judge: CommandJudge = (simple) =>
    isReadOnly(simple, patterns, deniedPatterns) ? undefined : unsafeCommand(simple);
  return judgeCommandLine(command, judge, mayWriteTo);
}

/** The same strict reading of a line, with a judgement of one's own about each of its commands. */
export function judgeCommandLine(
  command: string,
  judge: CommandJudge,
  mayWriteTo?: WriteExemption,
): CommandValidationResult {
  const reason = findReason(command, judge, mayWriteTo);
  return reason ? { allowed: false, reason } : { allowed: true };
}

function findReason(command: string, judge: CommandJudge, mayWriteTo?: WriteExemption): ValidationReason | undefined {
  try {
    return withinTime(CHECK_TIME_MS, () => {
      const script = parse(command);
      // The parser mends what it can't read, and a shell would read it otherwise.
      if (script.errors?.length) {
        return { type: 'parse_error', error: script.errors.map(({ message }) => message).join('; ') };
      }
      return checkScript(script, { judge, mayWriteTo });
    });
  } catch (error) {
    debug('[BashValidator] Parse error:', error);
    return { type: 'parse_error', error: error instanceof Error ? error.message : String(error) };
  }
}

/** NUL ends a text in C, so a program would see less than was checked. */
export function hasControlCharacters(command: string): { char: string; explanation: string } | undefined {
  return command.includes('\0')
    ? { char: '\\0', explanation: 'Null byte can truncate strings unexpectedly' }
    : undefined;
}
