import { commandBaseName } from '../commands/index.ts';

const INTERPRETERS =
  /^(?:i?python[\d.]*|pypy[\d.]*|node|nodejs|bun|deno|tsx|ts-node|(?:perl|ruby|php)[\d.]*|lua|luajit|r|rscript|julia|elixir|groovy|scala)$/;

/** What follows these is not yet the file that runs. */
const HAS_VALUE = /^-(?:[CdIrWX]|-(?:conditions|env-file|import|input-type|loader|require|title))$/;

/** Beside its option, or as the address of a module that holds it: "-cexit", "--eval=1", "--import=data:text/javascript,1". */
const HOLDS_CODE = /^-[abdilnpqsuvwxBIOPRS0]*(?:[ce]|E(?!s$))[^=]|^--(?:eval|print)=|^(?:--\w+=)?data:/;
const PRINTS_VALUE = /^(?:-p|--print)$/;

/** Whether one of an interpreter's own words is code, where other programs are given a name. */
export const isCode = (value: string, option: string): boolean => HOLDS_CODE.test(value) || PRINTS_VALUE.test(option);

/** How many of an interpreter's words say what it runs, up to the file; undefined for another program. */
export function countOwnWords([program = '', ...args]: readonly string[]): number | undefined {
  if (!INTERPRETERS.test(commandBaseName(program))) return undefined;
  const file = args.findIndex((arg, index) => !/^-.|^run$/.test(arg) && !HAS_VALUE.test(args[index - 1] ?? ''));
  return (file < 0 ? args.length : file + 1) + 1;
}
