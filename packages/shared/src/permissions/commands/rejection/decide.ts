import { debug } from '../../../utils/debug.ts';
import type { MergedPermissionsConfig } from '../../rules/permissions-merge.ts';
import {
  hasControlCharacters,
  isReadOnly,
  judgeCommandLine,
  preparePatterns,
  trimBlanks,
  unsafeCommand,
  type CommandJudge,
  type SimpleCommand,
} from '../bash/index.ts';
import {
  isCmdletName,
  isPowerShellAvailable,
  looksLikePowerShell,
  validatePowerShellCommand,
  WRITE_CMDLETS,
} from '../powershell/index.ts';
import type { CommandValidationResult, CompiledBashPattern, WriteExemption } from '../types.ts';
import { toRejection } from './mapping.ts';
import type { BashRejectionReason } from './types.ts';
import { looksLikeCmdBuiltin, normalizeWindowsPathsForBashParser } from './windows.ts';

const CMD_SYNTAX =
  'Windows CMD syntax (if/for/set/copy/move) is not supported in Explore mode. Use PowerShell equivalents or bash commands instead.';

/** Undefined for a command that may run in Explore mode. */
export function getBashRejectionReason(
  command: string,
  config: MergedPermissionsConfig,
  mayWriteTo?: WriteExemption,
): BashRejectionReason | undefined {
  const text = trimBlanks(command);
  const control = hasControlCharacters(text);
  if (control) return { type: 'control_char', ...control };
  const result = validate(text, config, mayWriteTo);
  if (!result.allowed) return toRejection(result.reason, config);
  debug('[Mode] Command allowed via AST validation:', text);
  return undefined;
}

/** The bare decision, without the advice that a refusal carries. */
export function validateCommandLine(command: string, config: MergedPermissionsConfig): CommandValidationResult {
  const text = trimBlanks(command);
  const control = hasControlCharacters(text);
  return control
    ? { allowed: false, reason: { type: 'parse_error', error: control.explanation } }
    : validate(text, config);
}

export const isReadOnlyBashCommandWithConfig = (command: string, config: MergedPermissionsConfig): boolean =>
  validateCommandLine(command, config).allowed;

function validate(
  command: string,
  config: MergedPermissionsConfig,
  mayWriteTo?: WriteExemption,
): CommandValidationResult {
  const { readOnlyBashPatterns, deniedBashPatterns } = config;
  preparePatterns(readOnlyBashPatterns);
  preparePatterns(deniedBashPatterns);
  const plain = validateForShell(
    command,
    (simple) => judge(simple, readOnlyBashPatterns, deniedBashPatterns),
    mayWriteTo,
  );
  // "grep -in todo a.txt" only looks like PowerShell, which takes long to answer and may not be able to.
  const isUnderstood = plain.allowed && !command.split(/[^\w-]+/).some(isCmdletName);
  if (!isUnderstood && looksLikePowerShell(command) && isPowerShellAvailable()) {
    debug('[Mode] Using PowerShell validator for command:', command);
    const result = validatePowerShellCommand(command, readOnlyBashPatterns, deniedBashPatterns, mayWriteTo);
    if (!result.allowed) return result;
    // A shell runs the line all the same, and reads it otherwise: "grep -in a --% ; rm x" is one command to PowerShell.
    return validateForShell(command, (simple) => judgeCmdlet(simple, config, mayWriteTo), mayWriteTo);
  }
  return plain;
}

const judge = (command: SimpleCommand, ...patterns: [CompiledBashPattern[], CompiledBashPattern[]]) =>
  isReadOnly(command, ...patterns) ? undefined : unsafeCommand(command);

/** Only PowerShell's own commands know no case: "git -C" names a folder, "git -c" can run a program. */
function judgeCmdlet(command: SimpleCommand, config: MergedPermissionsConfig, mayWriteTo?: WriteExemption) {
  // PowerShell has found where it writes; a shell doesn't know it at all.
  if (mayWriteTo && WRITE_CMDLETS.has(command.name.toLowerCase())) return undefined;
  const { readOnlyBashPatterns: patterns, deniedBashPatterns } = config;
  return judge(
    command,
    isCmdletName(command.name) ? ignoringCase(patterns) : patterns,
    ignoringCase(deniedBashPatterns),
  );
}

function validateForShell(
  command: string,
  judgeCommand: CommandJudge,
  mayWriteTo?: WriteExemption,
): CommandValidationResult {
  if (process.platform !== 'win32') return judgeCommandLine(command, judgeCommand, mayWriteTo);
  if (looksLikeCmdBuiltin(command)) return { allowed: false, reason: { type: 'parse_error', error: CMD_SYNTAX } };
  const meant = judgeCommandLine(normalizeWindowsPathsForBashParser(command), judgeCommand, mayWriteTo);
  // What runs is the line as it was written, where a backslash may take away the quote after it.
  return meant.allowed ? judgeCommandLine(command, judgeCommand, mayWriteTo) : meant;
}

const caseless = new WeakMap<readonly CompiledBashPattern[], CompiledBashPattern[]>();

function ignoringCase(patterns: readonly CompiledBashPattern[]): CompiledBashPattern[] {
  const known = caseless.get(patterns);
  if (known) return known;
  const copies = patterns.map((pattern) => ({ ...pattern, regex: new RegExp(pattern.regex, 'i') }));
  caseless.set(patterns, copies);
  return copies;
}
