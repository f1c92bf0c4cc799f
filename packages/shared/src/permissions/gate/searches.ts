import { behindTimeout, commandBaseName, type SimpleCommand } from '../commands/index.ts';
import { searchesFolders } from './program-names.ts';

const has = ({ words }: SimpleCommand, option: RegExp) => words.slice(1).some(({ value }) => option.test(value));

/** Programs that open files which they were not told of. What `find` finds is mere text until `xargs` hands it on. */
const SEARCHES: Readonly<Record<string, RegExp>> = { rg: /^/, xargs: /^/, diff: /^/, git: /^(?:grep|--no-index)$/ };
const FOLLOWS_LINKS: Readonly<Record<string, RegExp>> = {
  grep: /^-(?:\w*R|-deref)/,
  rg: /^-(?:\w*L|-fol)/,
  diff: /^-(?:\w*r|-rec)/,
  find: /^-(?:L$|follow)/,
  fd: /^-(?:\w*L|-fol)/,
};
/** With these, names can be put together that nobody has found. */
const MAKES_NAMES = /^-(?:[Iia]|-(?:re|ar)|printf)/;

/**
 * For machines on which nothing hides files from a search. Is told of the commands of a line, one after the other, and
 * says whether one may open a file that lies where `beginsAbove` says, or to which a link leads.
 */
export function watchSearches(beginsAbove: () => boolean): (command: SimpleCommand) => boolean {
  let [followsLinks, makesNames] = [false, false];
  return (whole) => {
    const command = behindTimeout(whole);
    const name = commandBaseName(command.name).replace(/^[ef](?=grep$)/, '');
    const option = FOLLOWS_LINKS[name];
    followsLinks ||= option !== undefined && has(command, option);
    makesNames ||= !/^(?:cd|find|fd|xargs)$/.test(name) || has(command, MAKES_NAMES);
    const isSearch = searchesFolders(command) || (SEARCHES[name] !== undefined && has(command, SEARCHES[name]));
    return isSearch && (followsLinks || (name === 'xargs' && makesNames) || beginsAbove());
  };
}
