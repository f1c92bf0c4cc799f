import { commandBaseName, hasDangerousArguments, type SimpleCommand } from '../commands/index.ts';
import { isInterpreter, runsInlineCode } from './inline-code.ts';
import { DANGEROUS_COMMANDS, isDangerousCommand, RUNNERS, SHELLS } from './permission-commands.ts';

type Words = readonly string[];

const MESSAGE = /^--(?:message|title|body|notes|description|grep|testNamePattern)$/;
/** The search of a test runner has several words. Of one alone behind "-t" it isn't plain what it is. */
const isText = (value: string, option = '') =>
  MESSAGE.test(option) ||
  MESSAGE.test(/^[^=]*(?==)/.exec(value)?.[0] ?? '') ||
  /^-[aqsv]*m$/.test(option) ||
  (/^-[kt]$/.test(option) && /\s/.test(value));

/** What a program was told, without the texts that are only kept or searched for. They may begin with any word. */
export function argumentsOf({ name, words }: SimpleCommand): string[] {
  const values = words.map(({ value }) => value);
  // To an interpreter "-m" names a module.
  const keepsAll = isInterpreter(commandBaseName(name));
  return values.map((value, index) => (!keepsAll && isText(value, values[index - 1]) ? '' : value)).slice(1);
}

/** With another PATH, every name after it may stand for another program. */
const SETS_VARIABLE = /^printf -v/;

/** What must be asked for each time, however often its program was allowed. */
export function needsConsentEachTime(command: SimpleCommand): boolean {
  const base = commandBaseName(command.name);
  if (RUNNERS.has(base) || hidesArguments(command, base) || SETS_VARIABLE.test(command.text)) return true;
  const args = argumentsOf(command);
  // Git's first word is one of its own.
  const first = base === 'git' ? 1 : 0;
  return isRisky([command.name, ...args]) || args.some((_arg, index) => index >= first && startsRisky(args, index));
}

/** Whether the names of files could become the very words that decide about consent: "git pus?", "node *". */
function hidesArguments({ words }: SimpleCommand, base: string): boolean {
  const [, first] = words;
  const patterns = words.filter(({ isPattern }) => isPattern);
  if (!first || patterns.length === 0) return false;
  if (base === 'git') return first.isPattern || first.value.startsWith('-');
  if (base.endsWith('awk')) return true;
  return (base === 'find' || isInterpreter(base)) && patterns.some(({ text }) => /^[*?[]/.test(text));
}

/** Where a script of sed's has the command "e", or a replacement that flag: both run what they are given. */
const SED_RUNS =
  /(?:^|[^\s\w\\.-]|\d)[IM]*\s*e(?:[\s;}]|$)|s([^\s\w\\])(?:\\.|(?!\1).)*\1(?:\\.|(?!\1).)*\1[gpim\d]*e[gpim\d]*\s*(?:[;}\n]|$)/is;

const isAlwaysRisky = (base: string) => DANGEROUS_COMMANDS.includes(base) || SHELLS.has(base);
const dependsOnArguments = (base: string) => /^(?:git|find|\w?awk|g?sed)$/.test(base) || isInterpreter(base);

function isRisky(words: Words, needsFile = true): boolean {
  const base = commandBaseName(words[0] ?? '');
  if (isAlwaysRisky(base) || !dependsOnArguments(base)) return isAlwaysRisky(base);
  const args = words.slice(1);
  if (base === 'git') return isRiskyGit(args);
  return (
    hasDangerousArguments(words) ||
    runsInlineCode(words, needsFile) ||
    (base.endsWith('sed') && args.some((arg) => SED_RUNS.test(arg.replace(/^-[a-zA-Z]*?e/, ''))))
  );
}

/**
 * As "checkout" and "reset", these throw work away, send it off, or name programs that git starts from then on. Not so to
 * take a file out of the next commit, to be told what would go, or to say who works here.
 */
const GIT_ACTIONS = new RegExp(
  `^(?:${[
    'send-pack|difftool|filter-branch|stash (?:drop|clear)',
    String.raw`restore(?! --staged(?: [^\s*?[-]\S*)+$)`,
    String.raw`clean(?! (?:-n|--dry-run)(?: |$))`,
    String.raw`config(?!(?: --global)? user\.(?:name|email) )`,
    String.raw`rm(?!(?: -r)? --cached )`,
    String.raw`mv (?:\S+ )*--?\w*f\S*`,
  ].join('|')})(?: |$)`,
);
const HAS_GIT_VALUE = /^(?:-C|--(?:git-dir|work-tree|namespace|super-prefix|attr-source))$/;
/** By these git is told of a program. It takes any beginning of their names. */
const GIT_OPTIONS = ['--config-env', '--exec-path', '--upload-pack', '--receive-pack', '--template', '--extcmd'];

function isRiskyGit(args: Words): boolean {
  const at = args.findIndex((arg, index) => !arg.startsWith('-') && !HAS_GIT_VALUE.test(args[index - 1] ?? ''));
  const [action = '', ...rest] = at < 0 ? [] : args.slice(at);
  if (GIT_ACTIONS.test([action, ...rest].join(' '))) return true;
  return args.some((arg, index) => {
    // In any place, since "submodule foreach git push" pushes too.
    if (isDangerousCommand(`git ${arg}`)) return action !== 'stash' || index !== at + 1;
    // With "-c" come settings, and an alias among them runs anything.
    if (/^-\w*c/.test(arg) && (index < at || action === 'clone')) return true;
    if (/^-\w*O/.test(arg) || (action === 'clone' && /^-\w*u/.test(arg))) return true;
    const name = arg.split('=', 1)[0]!;
    return name.length > 2 && GIT_OPTIONS.some((option) => option.startsWith(name));
  });
}

/** What tar unpacks, for one, goes to the program behind "--to-command". */
const FEEDS_PROGRAM = /^-[^=]*(?:command|exec|prog)/i;

/**
 * Many programs start another one when they are told to: "docker exec x rm -rf /", "tar --to-command=sh", "uv run python
 * -c 1". Some have a shell read a whole line: "git submodule foreach 'git fetch; rm -rf .'".
 */
function startsRisky(args: Words, index: number): boolean {
  const word = args[index]!;
  const given = word.replace(/^(?:[\w-]+=)+/, '');
  const base = commandBaseName(given);
  const isFed = FEEDS_PROGRAM.test(given === word ? (args[index - 1] ?? '') : word);
  // To "--platform=node" belongs no more of the line.
  const rest = given === word ? args.slice(index + 1) : [];
  // A name alone may be anything, as in "npm install node" or "jest --env node --coverage".
  const isStarted = isAlwaysRisky(base) || (dependsOnArguments(base) && (isFed || rest.length > 0));
  return (
    (isStarted && isRisky([given, ...rest], isFed)) ||
    [word, given].flatMap(commandsIn).some((command) => isRisky(command))
  );
}

/** What may stand before a program in a shell's line, or in that of a program that hands the rest to one. */
const BEFORE_PROGRAM = /^(?:$|[-+:.]|\w+=)|^(?:if|then|else|do|while|until|system|shell|spawn|silent)$/;
const REDIRECTION = /\d*[<>]+&?\s*[^\s;&|]+/g;

/** The commands of a text, if a shell reads it. */
function commandsIn(text: string): Words[] {
  if (!/[\s;&|`(!]/.test(text)) return [];
  const parts = text
    .replace(/["'\\]/g, '')
    .replace(REDIRECTION, ' ')
    .split(/[;&|(){}`!$\n]+/);
  return parts.flatMap((part) => {
    const words = part.split(/\s+/).filter(Boolean);
    const start = words.findIndex((word) => !BEFORE_PROGRAM.test(word));
    const command = start < 0 ? [] : words.slice(start);
    const isHandedOn = RUNNERS.has(command[0] ?? '') && !SHELLS.has(command[0]!);
    // Some of the words behind "timeout -k 5 9" or "xargs -n 1" belong to it.
    return isHandedOn ? command.map((_word, index) => command.slice(index + 1)) : [command];
  });
}
