import { behindRun, commandBaseName, hasDangerousArguments, type SimpleCommand } from '../commands/index.ts';
import { isRiskyGit } from './git-risks.ts';
import { DANGEROUS_COMMANDS, RUNNERS } from './permission-commands.ts';

/** With another PATH, every name after it may stand for another program. */
const SETS_VARIABLE = /^printf -v/;

/** What must be asked for each time, however often its program was allowed. */
export function needsConsentEachTime(command: SimpleCommand): boolean {
  const { name, text, words } = command;
  const started = behindRun(command);
  const base = commandBaseName(name);
  const [, ...args] = words.map(({ value }) => value);
  return (
    RUNNERS.has(base) ||
    DANGEROUS_COMMANDS.includes(base) ||
    SETS_VARIABLE.test(text) ||
    hasDangerousArguments([base, ...args]) ||
    (base === 'git' && isRiskyGit(args)) ||
    (started !== command && needsConsentEachTime(started))
  );
}
