import { commandBaseName } from '../commands/index.ts';

const INTERPRETERS =
  /^(?:i?python[\d.]*|pypy[\d.]*|node|nodejs|bun|deno|tsx|ts-node|(?:perl|ruby|php)[\d.]*|lua|luajit|r|rscript|julia|elixir|groovy|scala)$/;

/** What follows these is not yet the file that runs. */
const HAS_VALUE = /^-(?:[CdIrWX]|-(?:conditions|env-file|import|input-type|loader|require|title))$/;

/** How many of an interpreter's words say what it runs, up to the file; undefined for another program. */
export function countOwnWords([program = '', ...args]: readonly string[]): number | undefined {
  if (!INTERPRETERS.test(commandBaseName(program))) return undefined;
  const file = args.findIndex((arg, index) => !/^-.|^run$/.test(arg) && !HAS_VALUE.test(args[index - 1] ?? ''));
  return (file < 0 ? args.length : file + 1) + 1;
}
