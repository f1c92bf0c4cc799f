import { accessSync, constants, existsSync, statSync } from 'node:fs';
import { resolve } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { commandBaseName, type ShellWord, type SimpleCommand } from '../commands/index.ts';
import { wordsAfterScript } from '../commands/bash/sed-script.ts';
import { PLAIN_COMMANDS } from '../gate/program-names.ts';
import { countOwnWords, isCode } from './interpreters.ts';
import { programFolders } from './seen-places.ts';

/** No program takes these for more than a name, a number or a path. */
const PLAIN_WORD = /^[\p{L}\p{N}\p{M}_./@:=,+^{}#~*?[\]-]*$/u;
/** Which version is wanted, the address of a page, and how many processors there are. */
const IN_PLAIN_WORD =
  /[<>!~^]=?(?=\d)|\$\(nproc\)|\b(?:https?|wss?|ssh|git|ftp):\/\/(?!\S*\/\.\.)[\w.@-]+(?::\d+)?(?:\/[\w./@?&=%~+#-]*)?/g;

export const withoutAddresses = (word: string): string => word.replace(IN_PLAIN_WORD, '');

/** What stands behind these is only kept, searched for or shown. */
const KEEPS_NEXT = /^--(?:message|title|body|notes|description|grep|test-?[nN]ame-?[pP]attern|exclude)$/;
/** Of one word behind these it isn't plain what it is, as in "docker run -t bash". */
const MAY_KEEP_NEXT = /^-(?:[aqsv]*m|[kt])$/;

const isKept = (word: string, option: string) =>
  KEEPS_NEXT.test(option) ||
  KEEPS_NEXT.test(word.slice(0, word.indexOf('='))) ||
  (MAY_KEEP_NEXT.test(option) && /\s/.test(word));

const isSed = (program: string) => /^g?sed$/.test(commandBaseName(program));

/** The files of sed, if its script only replaces or leaves out text. */
const filesAfterScript = (args: readonly ShellWord[]) =>
  wordsAfterScript(args.filter(({ value }) => !/^-[nEr]*i(?:\.\w+)?$|^--in-place$/.test(value)));

export interface Argument {
  value: string;
  /** The option before it, whose value it may be. */
  option: string;
  /** Whether it belongs to a script that may do anything. */
  isScript: boolean;
  /** Whether it stands before the words for the script that an interpreter runs. */
  isForInterpreter: boolean;
}

/** What a program was told, without the texts that are only kept, searched for or replaced. They may hold anything. */
export function argumentsOf({ name, words }: SimpleCommand): Argument[] {
  const args = words.slice(1);
  const files = isSed(name) ? filesAfterScript(args) : undefined;
  const isScript = isSed(name) && !files;
  const values = (files ?? args).map(({ value }) => value);
  const own = countOwnWords([name, ...values]) ?? 0;
  const optionBefore = (index: number) => /^-[^=]+$/.exec(values[index - 1] ?? '')?.[0] ?? '';
  return values
    .map((value, index) => ({ value, option: optionBefore(index), isScript, isForInterpreter: index + 1 < own }))
    .filter(({ value, option }) => isScript || !isKept(value, option));
}

function isProgramFile(path: string): boolean {
  return attempt(() => {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  }, false);
}

const ENDINGS = process.platform === 'win32' ? ['.exe', '.cmd', '.bat', '.com'] : [''];

function isProgram(name: string, folders: readonly string[]): boolean {
  if (name.length < 2 || PLAIN_COMMANDS.has(name)) return false;
  const places = name.includes('/') ? folders : programFolders();
  return places.some((folder) => ENDINGS.some((ending) => isProgramFile(resolve(folder, name + ending))));
}

/** Options name the programs that they start, as in "tar -I zstd" and "split --filter=./a". */
function startsProgram({ value, option }: Argument, folders: readonly string[]): boolean {
  const parts = value.split(/[=:,+]+/);
  const [, glued = ''] = /^-\w([\w./-]+)$/.exec(value) ?? [];
  return [...(option ? parts : parts.slice(1)), glued].some((name) => isProgram(name, folders));
}

/**
 * To these a text with a blank is the name of a file or a branch, and none starts another program by it: "git add bin/sh".
 */
export const TAKES_ONLY_NAMES = /^(?:git|g?sed|mkdir|touch|tee)$/;
const NAME_WITH_BLANKS = /^[^'"`$;&|<>!\\\n]+$/;

/** A file may bear any name, also that of a command. */
const isNameOfFile = ({ value, option }: Argument, folders: readonly string[]) =>
  !option &&
  NAME_WITH_BLANKS.test(value) &&
  !isProgram(value.split(' ', 1)[0]!, folders) &&
  folders.some((folder) => existsSync(resolve(folder, value)));

/** By these the next programs of the line find others, or do something else. */
const SETS_VARIABLES = /^(?:export|declare|typeset|readonly|setenv)$/;

/** Behind these stands code in most programs, and a single word of it can start another: "perl -e fork". */
const TAKES_CODE = /^-\w{0,2}[ceE]$|^--eval$/;

/**
 * Whether only the program knows what it makes of an argument: many take a line of a shell or of a language of their
 * own, or the name of a program to start.
 */
export function isText(program: string, argument: Argument, folders: readonly string[]): boolean {
  const { value, option, isScript, isForInterpreter } = argument;
  const isFile = () => folders.some((folder) => existsSync(resolve(folder, value)));
  if (isScript) return !isFile();
  if (SETS_VARIABLES.test(program)) return true;
  if (TAKES_ONLY_NAMES.test(commandBaseName(program))) return false;
  if (!PLAIN_WORD.test(withoutAddresses(value))) return !isNameOfFile(argument, folders);
  const mayBeCode = TAKES_CODE.test(option) && !/^(?:\.|[A-Z_]+=)/.test(value);
  return ((mayBeCode || (isForInterpreter && isCode(value, option))) && !isFile()) || startsProgram(argument, folders);
}
