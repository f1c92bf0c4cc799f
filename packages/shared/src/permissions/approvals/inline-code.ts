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

/** An interpreter's words up to the file that it runs; what follows is the file's own. */
function readInterpreter(words: readonly string[]) {
  const [, code] = INTERPRETERS.find(([names]) => names.test(commandBaseName(words[0] ?? ''))) ?? [];
  if (!code) return undefined;
  const args = words.slice(1);
  const file = args.findIndex((arg, index) => !/^-.|^run$/.test(arg) && !HAS_VALUE.test(args[index - 1] ?? ''));
  return { code, hasFile: file >= 0, told: args.slice(0, file < 0 ? undefined : file + 1) };
}

/** How many of an interpreter's words say what it runs; undefined for another program. */
export function countOwnWords(words: readonly string[]): number | undefined {
  const interpreter = readInterpreter(words);
  return interpreter && interpreter.told.length + 1;
}

/** Whether an interpreter runs code that stands in the line, or that it is fed, as it may be where no file is named. */
export function runsInlineCode(words: readonly string[], isFed: boolean): boolean {
  const interpreter = readInterpreter(words);
  if (!interpreter) return false;
  const { code, hasFile } = interpreter;
  const told = ` ${interpreter.told.join(' ')}`;
  return code.test(told) || INPUT_OR_PATTERN.test(told) || (!hasFile && isFed && !NEEDS_NO_FILE.test(told));
}
