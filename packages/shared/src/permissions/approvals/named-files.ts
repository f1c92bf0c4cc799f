import { homedir } from 'node:os';
import { basename, isAbsolute, join, resolve } from 'node:path';
import { followCommandLine, unsafeCommand, type SimpleCommand } from '../commands/index.ts';
import { expandHome } from '../gate/mode-paths.ts';
import { argumentsOf } from './each-time.ts';
import { findFiles, PATTERN } from './found-files.ts';

const LEAVES_OUT = /^(?:-x|--exclude)$/;
/** A line that goes through more folders is no daily one. */
const MOST_FOLDERS = 50;

/** As in "--output=a", "-o/a", "file:///a" and "@a", and in a program's own script. */
const BEFORE_NAME = /[\s=,;@'"]+|:(?=\/)|^-\w(?=[\\/])/;
const fileNames = (args: readonly string[]) =>
  args
    .filter((arg, index) => !arg.startsWith('--exclude=') && !LEAVES_OUT.test(args[index - 1] ?? ''))
    .flatMap((arg) => [arg, ...arg.split(BEFORE_NAME)]);
/** Other words name a file only where the line has gone to its folder. */
const isPath = (name: string) => /[/.~]/.test(name);

/** "~ada/a" lies in a home folder, and "~-/a" where the shell was before. */
const IN_SOME_FOLDER = /^~[^/]+\/?/;

export function placesIn(folders: readonly string[], name: string): string[] {
  const path = expandHome(name);
  if (isAbsolute(path)) return [path];
  const around = IN_SOME_FOLDER.test(path) ? [homedir(), ...folders] : folders;
  return around.map((folder) => `${folder}/${path.replace(IN_SOME_FOLDER, '')}`);
}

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
    this.#folders = new Set([resolve(workingDirectory), resolve(shellFolder)]);
  }

  follow({ name, words }: SimpleCommand): void {
    if (!['cd', 'pushd'].includes(name) || this.#folders.size > MOST_FOLDERS) return;
    const target = words.length > 1 ? words.at(-1)!.value : '~';
    const entered = placesIn([...this.#folders], target).flatMap((place) => findFiles(resolve(place)) ?? []);
    for (const folder of entered) this.#folders.add(folder);
  }

  /** Every path that the command may mean, with its patterns as they stand; undefined if that is too much. */
  namedBy(command: SimpleCommand): string[] | undefined {
    if (this.#folders.size > MOST_FOLDERS) return undefined;
    return [...new Set(fileNames(argumentsOf(command)).flatMap((name) => this.#placesOf(name)))];
  }

  /** Whether one that the command names is such a file, or may be. */
  some(command: SimpleCommand, isSuch: (path: string) => boolean): boolean {
    const patterns = fileNames(command.words.filter(({ isPattern }) => isPattern).map(({ value }) => value));
    if (this.#folders.size > MOST_FOLDERS) return true;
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
    return placesIn(folders, name);
  }
}

/** Whether a line that can be read names such a file, or may do so. Patterns are given as they stand. */
export function lineNames(line: string, folders: Folders, isSuch: (path: string) => boolean): boolean {
  const makeJudge = () => {
    const files = new NamedFiles(folders);
    return (command: SimpleCommand) => {
      files.follow(command);
      return (files.namedBy(command)?.some(isSuch) ?? true) ? unsafeCommand(command) : undefined;
    };
  };
  return !followCommandLine(line, makeJudge, () => true).allowed;
}
