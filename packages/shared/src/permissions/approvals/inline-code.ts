import { commandBaseName } from '../commands/index.ts';

interface Interpreter {
  names: RegExp;
  /** By these options it takes a program from the line itself. */
  code: RegExp;
}

const PYTHON: Interpreter = { names: /^(?:i?python|pypy)[\d.]*$/, code: /^-[A-Za-z]*c/ };
const INTERPRETERS: readonly Interpreter[] = [
  PYTHON,
  {
    names: /^(?:node|nodejs|bun|deno|tsx|ts-node)$/,
    code: /^-[a-z]*[ep]|^--(?:eval|print)\b|^eval$|(?:^|=)data:/,
  },
  { names: /^(?:perl|ruby)[\d.]*$/, code: /^-(?![IMmr])\w*[Ee]|^-[Mm].*;/ },
  { names: /^(?:lua|luajit|r|rscript|julia|elixir|groovy|scala)[\d.]*$/, code: /^-\w*e|^--eval/i },
  { names: /^php[\d.]*$/, code: /^-[rbef]|^--(?:run|process)|auto_(?:ap|pre)pend/i },
];

/** What follows these is not yet the file that runs. */
const HAS_VALUE = /^(?:-[CdIrWX]|--(?:conditions|env-file|import|input-type|loader|require|title))$/;
/** Python's "-m". */
const NAMES_MODULE = /^-[bBdEIOPqsSuvx]*m/;
/** With these run the project's tests, one of its scripts, or nothing. */
const NEEDS_NO_FILE = /^--(?:test|run|version|help)$/;
const MODULES_FOR_CODE = /^(?:timeit|code|pdb|asyncio|ipython)$/i;
const INPUT = /^-$|(?:^|\/)(?:stdin|fd\/\d+)$/;

const interpreterOf = (name: string) => INTERPRETERS.find(({ names }) => names.test(name));
export const isInterpreter = (name: string): boolean => interpreterOf(name) !== undefined;

/** Whether an interpreter runs code that stands in the line, or that it is fed, as it may be where no file is named. */
export function runsInlineCode([name = '', ...args]: readonly string[], needsFile = true): boolean {
  const interpreter = interpreterOf(commandBaseName(name));
  if (!interpreter) return false;
  for (let index = 0; index < args.length; index++) {
    const arg = args[index]!;
    if (interpreter.code.test(arg)) return true;
    if (interpreter === PYTHON && NAMES_MODULE.test(arg))
      return MODULES_FOR_CODE.test(arg.replace(NAMES_MODULE, '') || (args[index + 1] ?? ''));
    // What follows the file is its own.
    if (INPUT.test(arg) || !/^-|^run$/.test(arg)) return INPUT.test(arg);
    if (HAS_VALUE.test(arg)) index++;
  }
  return needsFile && !args.some((arg) => NEEDS_NO_FILE.test(arg));
}
