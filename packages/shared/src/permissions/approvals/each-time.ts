import { commandBaseName, hasDangerousArguments, type SimpleCommand } from '../commands/index.ts';
import { isRareGit, isRiskyGit } from './git-risks.ts';
import { DANGEROUS_COMMANDS, RUNNERS, SHELLS } from './permission-commands.ts';
import { argumentsOf, TAKES_ONLY_NAMES } from './told-texts.ts';

type Words = readonly string[];

/** With another PATH, every name after it may stand for another program. */
const SETS_VARIABLE = /^printf -v/;
/** What must be asked for each time, however often its program was allowed. */
export function needsConsentEachTime(command: SimpleCommand): boolean {
  const { name, text, words } = command;
  const base = commandBaseName(name);
  if (RUNNERS.has(base) || SETS_VARIABLE.test(text)) return true;
  const values = words.map(({ value }) => value);
  if (base === 'git' && isRareGit(values.slice(1))) return true;
  return isRisky(values) || (!TAKES_ONLY_NAMES.test(base) && (cannotBeUndone(command) || startsRisky(command)));
}

const OPTIONS = String.raw`(?:-\S+ (?:[^-\s]\S* )?)*`;
/** What of `gh` shows the user's token, takes a whole project away, or is told what it, or git, shall start. */
const GH_RISKS = new RegExp(
  `^gh ${OPTIONS}(?:${[
    'auth (?!status$)|pr merge',
    `(?:repo|gist) ${OPTIONS}(?:delete |[^-].* -- )`,
    String.raw`(?:alias|config|ext\w*|\w+-key) (?!list|get)`,
    String.raw`api (?:.* )?-(?:\w*X|-method)[= ]?DELETE`,
  ].join('|')})`,
  'i',
);
const wordsOf = (command: SimpleCommand) => argumentsOf(command).flatMap(({ value }) => value.split(/[=\s]+/));

/** npm also takes the beginning of a command, and Gradle's name what they publish. */
const FOR_GOOD = /^(?:(?:un)?pub(?:l(?:i(?:sh?)?)?)?|publish[A-Z]\w*|push|upload|deploy|destroy|delete|prune)$/;

/** Whatever the program, its first words tell whether it puts the user's work where others get it, or throws it away. */
function cannotBeUndone(command: SimpleCommand): boolean {
  const actions = wordsOf(command).filter((word) => !word.startsWith('-'));
  return actions.slice(0, 2).some((word) => FOR_GOOD.test(word));
}

function isRisky(words: Words): boolean {
  const base = commandBaseName(words[0] ?? '');
  return (
    DANGEROUS_COMMANDS.includes(base) ||
    SHELLS.has(base) ||
    hasDangerousArguments(words) ||
    (base === 'git' && isRiskyGit(words.slice(1))) ||
    GH_RISKS.test([base, ...words.slice(1)].join(' '))
  );
}

/**
 * Many programs start another one when they are told to: "docker exec x rm -rf /", "tar --to-command=sh". Only they know
 * where in their words it stands, so it may be anywhere.
 */
function startsRisky(command: SimpleCommand): boolean {
  const words = wordsOf(command);
  return words.some((_word, index) => isRisky(words.slice(index)));
}
