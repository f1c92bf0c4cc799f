import type { CompiledBashPattern } from '../types.ts';
import { commandBaseName, hasDangerousArguments, toCommand, type SimpleCommand } from './simple-command.ts';
import { simplerForm } from './simpler-form.ts';
import type { ShellWord } from './words.ts';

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

/** As if a file's name had brought options into the line. Only a rule that lets every option pass allows these. */
const OPTIONS = '-any --output=a --exec=a --ext-diff --pre=a -O a -delete -s';
const ANY_OPTION: ShellWord = { value: OPTIONS, text: OPTIONS, isPattern: false };

export function isReadOnly(
  command: SimpleCommand,
  patterns: readonly CompiledBashPattern[],
  deniedPatterns: readonly CompiledBashPattern[],
): boolean {
  if (command.words.some(({ isSplit }) => isSplit)) {
    const [plain, split] = [({ isSplit: _isSplit, ...word }: ShellWord) => word, () => ANY_OPTION];
    const variants = [plain, split].map((spell) =>
      toCommand(command.words.map((word) => (word.isSplit ? spell(word) : word))),
    );
    return variants.every((variant) => isReadOnly(variant, patterns, deniedPatterns));
  }
  if (deniedPatterns.some(({ regex }) => regex.test(command.text))) return false;
  const simpler = simplerForm(command);
  if (simpler && isReadOnly(simpler, patterns, deniedPatterns)) return true;
  if (hasDangerousArguments(command.words.map(({ value }) => value)) || opensManual(command)) return false;
  const folder = /^[^./~][^/]*(?=\/)/.exec(command.name)?.[0];
  return patterns.some(
    ({ regex }) =>
      regex.test(command.text) &&
      // "^ls\b" means the program, and not what lies in a folder of that name: "ls/../evil.sh".
      !(folder !== undefined && regex.test(folder + command.text.slice(command.words[0]?.text.length))),
  );
}
