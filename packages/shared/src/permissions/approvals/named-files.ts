import { homedir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import type { SimpleCommand } from '../commands/index.ts';
import { expandHome } from '../gate/mode-paths.ts';
import { argumentsOf } from './each-time.ts';
import { findFiles, PATTERN } from './found-files.ts';

const LEAVES_OUT = /^(?:-x|--exclude)$/;
/** A line that goes through more folders is no daily one. */
const MOST_FOLDERS = 50;

/** Also those in "--output=a", and in a program's own script. */
const fileNames = (args: readonly string[]) =>
  args
    .filter((arg, index) => !arg.startsWith('--exclude=') && !LEAVES_OUT.test(args[index - 1] ?? ''))
    .flatMap((arg) => arg.split(/[\s=,;'"]+/));
/** Other words name a file only where the line has gone to its folder. */
const isPath = (name: string) => /[/.~]/.test(name);
/** "~/.zsh*" */
const MAY_BE_HIDDEN = /(?:^|\/)\.[^/]*[*?[]/;

export interface Folders {
  workingDirectory: string;
  /** Where the line starts, if not there. */
  shellFolder?: string | undefined;
}

/**
 * Finds the files that the programs of a line are told of, one command after the other. Which folder the shell is in by
 * then is a guess, so a name counts in every folder that the line has gone to, and a hidden one in the home folder.
 */
export class NamedFiles {
  readonly #folders: Set<string>;

  constructor({ workingDirectory, shellFolder = workingDirectory }: Folders) {
    this.#folders = new Set([workingDirectory, shellFolder]);
  }

  follow({ name, words }: SimpleCommand): void {
    if (!['cd', 'pushd'].includes(name) || this.#folders.size > MOST_FOLDERS) return;
    const target = words.length > 1 ? words.at(-1)!.value : '~';
    const entered = Array.from(this.#folders, (folder) => resolve(folder, expandHome(target)));
    for (const folder of entered) this.#folders.add(folder);
  }

  /** Whether one that the command names is such a file, or may be. */
  some(command: SimpleCommand, isSuch: (path: string) => boolean): boolean {
    const patterns = fileNames(command.words.filter(({ isPattern }) => isPattern).map(({ value }) => value));
    if (this.#folders.size > MOST_FOLDERS || patterns.some((name) => MAY_BE_HIDDEN.test(name))) return true;
    const names = fileNames(argumentsOf(command));
    const places = names.flatMap((name) => this.#placesOf(name));
    // Where the last one is a folder, the others may get there.
    const copies = this.#placesOf(names.at(-1) ?? '').flatMap((folder) =>
      names.filter(isPath).map((name) => join(folder, basename(name))),
    );
    const found = patterns
      .filter((name) => PATTERN.test(name))
      .flatMap((name) => this.#placesOf(name))
      .map(findFiles);
    return [...new Set([...places, ...copies])].some(isSuch) || found.some((files) => !files || files.some(isSuch));
  }

  #placesOf(name: string): string[] {
    const [workingDirectory = '', ...entered] = this.#folders;
    const folders = [
      ...(isPath(name) || PATTERN.test(name) ? [workingDirectory] : []),
      ...entered,
      ...(name.startsWith('.') ? [homedir()] : []),
    ];
    return folders.map((folder) => resolve(folder, expandHome(name)));
  }
}
