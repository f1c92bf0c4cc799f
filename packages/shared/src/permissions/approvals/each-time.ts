import { commandBaseName, hasDangerousArguments, type SimpleCommand } from '../commands/index.ts';
import { isRareGit, isRiskyGit } from './git-risks.ts';
import { runsInlineCode } from './inline-code.ts';
import { DANGEROUS_COMMANDS, RUNNERS, SHELLS } from './permission-commands.ts';

type Words = readonly string[];

/** With another PATH, every name after it may stand for another program. */
const SETS_VARIABLE = /^printf -v/;
/** The names of files may become what these do: "awk *". */
const TAKES_ACTIONS = /^(?:find|\w?awk)$/;
/** What stands behind these is text, or names files and branches: "git add bin/sh". */
const STARTS_NO_OTHER =
  /^(?:git (?:add|branch|commit|merge|mv|restore|rm|stash|switch|tag)|gh (?:api|issue|pr|release)|g?sed) /;

/** What must be asked for each time, however often its program was allowed. */
export function needsConsentEachTime(command: SimpleCommand): boolean {
  const { name, text, words } = command;
  const base = commandBaseName(name);
  if (RUNNERS.has(base) || SETS_VARIABLE.test(text)) return true;
  if (base === 'git' && isRareGit(words.slice(1).map(({ value }) => value))) return true;
  if (TAKES_ACTIONS.test(base) && words.some(({ isPattern }) => isPattern)) return true;
  return isRisky(words.map(({ value }) => value)) || (!STARTS_NO_OTHER.test(text) && startsRisky(argumentsOf(command)));
}

/** The command "e" of sed, and that flag of a replacement, run what they are given. */
const SED_RUNS = /(?:^|\n|[^\sa-zA-Z])[gimpIM\d]*\s*e[gimpIM\d]*(?:[\s;}#]|$)/;

const OPTIONS = String.raw`(?:-\S+ (?:[^-\s]\S* )?)*`;
/** What of `gh` shows the user's token, takes a whole project away, or is told what it, or git, shall start. */
const GH_RISKS = new RegExp(
  `^gh ${OPTIONS}(?:${[
    'auth (?!status$)',
    `(?:repo|gist) ${OPTIONS}(?:delete |[^-].* -- )`,
    String.raw`(?:alias|config|ext\w*|\w+-key) (?!list|get)`,
    String.raw`api (?:.* )?-(?:\w*X|-method)[= ]?DELETE`,
  ].join('|')})`,
  'i',
);

/** `isFed`: whether an interpreter that is told of no file may get its program from elsewhere. */
function isRisky(words: Words, isFed = true): boolean {
  const base = commandBaseName(words[0] ?? '');
  return (
    DANGEROUS_COMMANDS.includes(base) ||
    SHELLS.has(base) ||
    hasDangerousArguments(words) ||
    runsInlineCode(words, isFed) ||
    (base === 'git' && isRiskyGit(words.slice(1))) ||
    GH_RISKS.test([base, ...words.slice(1)].join(' ')) ||
    (/^g?sed$/.test(base) && words.some((arg) => SED_RUNS.test(arg.replace(/^-[a-zA-Z]*?e/, ''))))
  );
}

/** What tar unpacks, for one, goes to the program behind "--to-command". */
const FEEDS_PROGRAM = /[|<]|^-.*(?:command|exec|prog(?!ress))/i;

/**
 * Many programs start another one when they are told to: "docker exec x rm -rf /", "tar --to-command=sh". Some have a
 * shell read a whole line. Only they know where in their words it stands, so it may be anywhere.
 */
function startsRisky(args: Words): boolean {
  const isFed = args.some((arg) => FEEDS_PROGRAM.test(arg));
  // A plain word has been looked at with those behind it: "nodemon --exec ts-node a.ts".
  const texts = args.filter((arg) => /[^\w./-]/.test(arg));
  return [args, ...texts.flatMap(commandsIn)].some((words) =>
    words.some((_word, index) => isRisky(words.slice(index), isFed)),
  );
}

/** The commands of a text, if a shell reads it. */
const commandsIn = (text: string): Words[] =>
  text
    .replace(/["'\\]/g, '')
    .split(/[;&|<>(){}`!$\n]+/)
    .map((command) => command.match(/[^\s=]+/g) ?? []);

const TEXT = /^--(?:message|title|body|notes|description|grep|testNamePattern)$/;
/** Of one word behind these it isn't plain what it is, as in "docker run -t bash". */
const MAY_BE_TEXT = /^-(?:[aqsv]*m|[kt])$/;

/** What a program was told, without the texts that are only kept or searched for. They may begin with any word. */
export function argumentsOf({ words }: SimpleCommand): string[] {
  const values = words.map(({ value }) => value);
  const isText = (value: string, option = '') =>
    TEXT.test(option) ||
    TEXT.test(value.slice(0, value.indexOf('='))) ||
    (MAY_BE_TEXT.test(option) && /\s/.test(value));
  return values.map((value, index) => (isText(value, values[index - 1]) ? '' : value)).slice(1);
}
