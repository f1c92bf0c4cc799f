import { behindTimeout, commandBaseName, type SimpleCommand } from '../commands/index.ts';
import { searchesFolders } from './program-names.ts';

/** Programs that open files which they were not told of, by a word of their command. */
const SEARCHES = /^(?:(?:rg|xargs|diff) |git (?:grep|--no-index)$)/;
const FOLLOWS_LINKS = /^(?:(?:grep|rg|find|fd) -(?:\w*[RL]|-(?:deref|fol)|follow)|diff -(?:\w*r|-rec))/;

/**
 * For machines on which nothing hides files from a search. Is told of the commands of a line, one after the other, and
 * says whether one may open a file that lies where `beginsAbove` says, or to which a link leads.
 */
export function watchSearches(beginsAbove: () => boolean): (command: SimpleCommand) => boolean {
  let followsLinks = false;
  return (whole) => {
    const command = behindTimeout(whole);
    const name = commandBaseName(command.name).replace(/^[ef](?=grep$)/, '');
    const has = (use: RegExp) => command.words.slice(1).some(({ value }) => use.test(`${name} ${value}`));
    followsLinks ||= has(FOLLOWS_LINKS);
    return (searchesFolders(command) || has(SEARCHES)) && (followsLinks || beginsAbove());
  };
}
