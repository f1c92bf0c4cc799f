import { commandBaseName } from '../commands/index.ts';

const PYTHON = /^(?:i?python|pypy)[\d.]*$/;
/** The interpreters, with the options by which they take a program from the line itself. */
const INTERPRETERS: readonly [name: RegExp, option: RegExp][] = [
  [PYTHON, /^-[A-Za-z]*c/],
  [/^(?:node|nodejs|bun|deno|tsx|ts-node)$/, /^-[a-z]*[ep]|^--(?:ev|pr)|^eval$|(?:^|=)data:/],
  [/^(?:perl|ruby|lua|luajit|r|rscript|julia|elixir|groovy|scala)[\d.]*$/, /^-\w*e|^--eval|^-m.*;/i],
  [/^php[\d.]*$/, /^-[rbef]|^--(?:run|process)|auto_(?:ap|pre)pend/i],
];

/** Behind any other option may stand its value, which is not the file that runs. */
const HAS_NO_VALUE =
  /=|^run$|^-[AbBdEhIOPqsSuvwx]+$|^--(?:no-[\w-]+|experimental-(?!loader|default)[\w-]+|check|watch|inspect|inspect-brk|expose-gc)$/;
/** Python's "-m". */
const NAMES_MODULE = /^-[bBdEIOPqsSuvx]*m/;
/** With these run the project's tests, one of its scripts, or nothing. */
const NEEDS_NO_FILE = /^--(?:test|run|version|help)$/;
const MODULES_FOR_CODE = /^(?:timeit|code|pdb|asyncio|ipython)$/i;
const INPUT = /^-$|(?:^|\/)(?:stdin|fd\/\d+)$/;

export const isInterpreter = (name: string): boolean => INTERPRETERS.some(([names]) => names.test(name));

/** Whether an interpreter runs code that stands in the line, or that it is fed because no file is named. */
export function runsInlineCode([name = '', ...args]: readonly string[]): boolean {
  const [names, option] = INTERPRETERS.find(([names]) => names.test(commandBaseName(name))) ?? [];
  if (!option) return false;
  for (let index = 0; index < args.length; index++) {
    const arg = args[index]!;
    if (option.test(arg)) return true;
    if (names === PYTHON && NAMES_MODULE.test(arg))
      return MODULES_FOR_CODE.test(arg.replace(NAMES_MODULE, '') || (args[index + 1] ?? ''));
    // What follows the file is its own.
    if (INPUT.test(arg) || !/^-|^run$/.test(arg)) return INPUT.test(arg);
    const next = args[index + 1];
    if (!HAS_NO_VALUE.test(arg) && !NEEDS_NO_FILE.test(arg) && next && !next.startsWith('-') && !option.test(next))
      index++;
  }
  return !args.some((arg) => NEEDS_NO_FILE.test(arg));
}
