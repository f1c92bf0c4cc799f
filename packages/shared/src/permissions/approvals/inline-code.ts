import { commandBaseName } from '../commands/index.ts';

/** Interpreters, and how they are given a program in the line itself. */
const INTERPRETERS: readonly (readonly [names: RegExp, code: RegExp])[] = [
  [/^(?:i?python|pypy)[\d.]*$/, / -[a-z]*c| -\w*m ?(?:timeit|code|pdb|asyncio|ipython)\b/i],
  [/^(?:node|nodejs|bun|deno|tsx|ts-node)$/, / -[a-z]*[ep]| --(?:eval|print)\b| eval$|[ =]data:/],
  [/^(?:perl|ruby)[\d.]*$/, / -(?![IMmr])\w*[Ee]| -[Mm].*;/],
  [/^(?:lua|luajit|r|rscript|julia|elixir|groovy|scala)[\d.]*$/, / -\w*e| --eval/i],
  [/^php[\d.]*$/, / -[rbef]| --(?:run|process)|auto_(?:ap|pre)pend/i],
];

/** What follows these is not yet the file that runs. */
const HAS_VALUE = /^-(?:[CdIrWX]|-(?:conditions|env-file|import|input-type|loader|require|title))$/;
/** With these run the project's tests, or nothing. */
const NEEDS_NO_FILE = / --(?:test|version|help)\b/;
/** The input in the place of a file, or a pattern that may become an option. */
const INPUT_OR_PATTERN = / (?:-|\S*\/(?:stdin|fd\/\d+))$| [*?[]/;

/** Whether an interpreter runs code that stands in the line, or that it is fed, as it may be where no file is named. */
export function runsInlineCode(words: readonly string[], isFed: boolean): boolean {
  const base = commandBaseName(words[0] ?? '');
  const [, code] = INTERPRETERS.find(([names]) => names.test(base)) ?? [];
  if (!code) return false;
  const args = words.slice(1);
  const file = args.findIndex((arg, index) => !/^-.|^run$/.test(arg) && !HAS_VALUE.test(args[index - 1] ?? ''));
  // What follows the file is its own.
  const told = ` ${args.slice(0, file < 0 ? undefined : file + 1).join(' ')}`;
  return code.test(told) || INPUT_OR_PATTERN.test(told) || (file < 0 && isFed && !NEEDS_NO_FILE.test(told));
}
