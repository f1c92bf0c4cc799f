import { commandBaseName } from '../commands/index.ts';

interface Interpreter {
  names: RegExp;
  /** By these options it takes a program from the line itself. */
  code: RegExp;
  /** The letters of those that have no value. Behind any other may stand one, which is not the file that runs. */
  flags: RegExp;
}

const PYTHON: Interpreter = {
  names: /^(?:i?python|pypy)[\d.]*$/,
  code: /^-[A-Za-z]*c/,
  flags: /^-[bBdEhIOPqsSuvVx]+$/,
};
const INTERPRETERS: readonly Interpreter[] = [
  PYTHON,
  {
    names: /^(?:node|nodejs|bun|deno|tsx|ts-node)$/,
    code: /^-[a-z]*[ep]|^--(?:eval|print)\b|^eval$|(?:^|=)data:/,
    flags: /^-[Achqv]$/,
  },
  { names: /^(?:perl|ruby)[\d.]*$/, code: /^-\w*e|^-m.*;/i, flags: /^-[aclnpsSvw]+$/ },
  { names: /^(?:lua|luajit|r|rscript|julia|elixir|groovy|scala)[\d.]*$/, code: /^-\w*e|^--eval/i, flags: /^-[hv]$/ },
  { names: /^php[\d.]*$/, code: /^-[rbef]|^--(?:run|process)|auto_(?:ap|pre)pend/i, flags: /^-[hilmnqSvw]+$/ },
];

/** Whole families of node's options, and single ones of it and its like. */
const HAS_NO_VALUE = new RegExp(
  `=|^run$|^--(?:${[
    'no|enable|expose|harmony|unstable|pending|preserve|throw|allow(?!-fs)|trace(?!-event|-require)',
    'experimental(?!-(?:loader|default|config|sea|package|test-[it]))',
  ].join('|')})(?:[-_][\\w-]+)?$|^--(?:check|watch|inspect|inspect-brk|prof|cpu-prof|hot|bun|smol)$`,
);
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
  const { code, flags } = interpreter;
  for (let index = 0; index < args.length; index++) {
    const arg = args[index]!;
    if (code.test(arg)) return true;
    if (interpreter === PYTHON && NAMES_MODULE.test(arg))
      return MODULES_FOR_CODE.test(arg.replace(NAMES_MODULE, '') || (args[index + 1] ?? ''));
    // What follows the file is its own.
    if (INPUT.test(arg) || !/^-|^run$/.test(arg)) return INPUT.test(arg);
    const next = args[index + 1];
    const mayHaveValue = ![flags, HAS_NO_VALUE, NEEDS_NO_FILE].some((options) => options.test(arg));
    if (mayHaveValue && next && !next.startsWith('-') && !code.test(next)) index++;
  }
  return needsFile && !args.some((arg) => NEEDS_NO_FILE.test(arg));
}
