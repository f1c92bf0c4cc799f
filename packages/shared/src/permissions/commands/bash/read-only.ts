import { isSnap } from '@velto/session-tools-core/runtime/isolation';
import { needsWalls } from '../../rules/permissions-patterns.ts';
import type { CompiledBashPattern } from '../types.ts';
import { hasDangerousArguments, toCommand, type SimpleCommand } from './simple-command.ts';
import { simplerForm } from './simpler-form.ts';
import type { ShellWord } from './words.ts';

/** As if a file's name had brought options into the line. Only a rule that lets every option pass allows these. */
const OPTIONS = '-any --output=a --exec=a --ext-diff --pre=a -O a -delete -s';
const ANY_OPTION: ShellWord = { value: OPTIONS, text: OPTIONS, isPattern: false };

export function isReadOnly(
  command: SimpleCommand,
  patterns: readonly CompiledBashPattern[],
  deniedPatterns: readonly CompiledBashPattern[],
): boolean {
  if (deniedPatterns.some(({ regex }) => regex.test(command.text))) return false;
  const simpler = simplerForm(command);
  if (simpler && isReadOnly(simpler, patterns, deniedPatterns)) return true;
  if (hasDangerousArguments(command.words.map(({ value }) => value))) return false;
  const { text } = toCommand(command.words.map((word) => (word.isSplit ? ANY_OPTION : word)));
  const folder = /^[^./~][^/]*(?=\/)/.exec(command.name)?.[0];
  return patterns.some(
    ({ regex, source }) =>
      regex.test(text) &&
      !(needsWalls({ source }) && isSnap(command.name)) &&
      // "^ls\b" means the program, and not what lies in a folder of that name: "ls/../evil.sh".
      !(folder !== undefined && regex.test(folder + text.slice(command.words[0]?.text.length))),
  );
}
