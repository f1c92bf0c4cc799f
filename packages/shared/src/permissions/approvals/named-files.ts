import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, isAbsolute, join, resolve } from 'node:path';
import { commandBaseName, type SimpleCommand } from '../commands/index.ts';
import { findFarDrives } from '../gate/far-drives.ts';
import { expandHome } from '../gate/mode-paths.ts';
import { argumentsOf } from './told-texts.ts';
import { findFiles, PATTERN } from './found-files.ts';

/** To other programs such an option may be a flag, or the name of a file, and what stands behind it another one. */
const TAKES_TEXT = /^(?:git|gh)$/;
/** Only branches and commits, as "pull/12/head". In a folder that the line has gone to, "HEAD" would be a file. */
const NAMES_NO_FILE = /^git (?:branch|cherry-pick|fetch|pull|revert|switch) /;
const LEAVES_OUT = /^(?:\w*tar --exclude|zip -x)$/;
/** A line that goes through more folders is no daily one. */
const MOST_FOLDERS = 50;

/** Each part of a path costs a look at the disk, and braces make many long ones of a few words. */
const MOST_PARTS = 30_000;

/**
 * A line can hold thousands of patterns that go through hundreds of folders each. Only the processor's time counts: on
 * a busy machine the clock runs out over a daily line.
 */
const LONGEST_SEARCH_MS = 500;

/** As in "--output=a", "-o/a", "file:///a" and "@a", and in a program's own script. */
const BEFORE_NAME = /[\s=,;@'"]+|:(?=\/)|^-\w(?=[\\/])/;
const fileNames = (args: readonly string[]) => args.flatMap((arg) => [arg, ...arg.split(BEFORE_NAME)]);

/** What may be files of all that a program was told. Behind "--" it is no option, whatever it looks like. */
function toldFiles(command: SimpleCommand): string[] {
  const base = commandBaseName(command.name);
  const values = command.words.slice(1).map(({ value }) => value);
  // The action stands for the folder that it changes.
  if (NAMES_NO_FILE.test(command.text)) return values.slice(0, 1);
  if (values.includes('--')) return values;
  const isLeftOut = (arg: string, option = '') =>
    LEAVES_OUT.test(`${base} ${arg.startsWith('--') ? arg.replace(/=[^]*/, '') : option}`);
  const args = TAKES_TEXT.test(base) ? argumentsOf(command).map(({ value }) => value) : values;
  return args.filter((arg, index) => !isLeftOut(arg, args[index - 1]));
}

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

type Test = (path: string) => boolean;

/**
 * Finds the files that the programs of a line are told of, one command after the other. Which folder the shell is in by
 * then is a guess, so a name counts in every folder that the line has gone to, and a hidden one in the home folder.
 */
export class NamedFiles {
  readonly #folders: Set<string>;
  readonly #isFar: Test;
  #parts = 0;
  #searchedMs = 0;

  constructor({ workingDirectory, shellFolder = workingDirectory }: Folders) {
    this.#folders = new Set([resolve(workingDirectory), resolve(shellFolder)]);
    this.#isFar = findFarDrives([...this.#folders]);
  }

  follow({ name, words }: SimpleCommand): void {
    if (!['cd', 'pushd'].includes(name) || this.#folders.size > MOST_FOLDERS) return;
    const target = words.length > 1 ? words.at(-1)!.value : '~';
    const entered = placesIn([...this.#folders], target).flatMap(
      (place) => findFiles(resolve(place), this.#isFar) ?? [],
    );
    const existing = entered.filter((folder) => this.#isFar(folder) || existsSync(folder));
    // Of a folder that the line itself makes nothing is known yet. To count others that aren't there would double them
    // with each step: "(cd a; ls); (cd b; ls)".
    for (const folder of existing.length > 0 ? existing : entered) this.#folders.add(folder);
  }

  /**
   * Whether one that the command names is such a file, or may be. `mayFind` is asked about what the shell has yet to
   * complete.
   */
  some(
    command: SimpleCommand,
    isSuch: Test,
    mayFind: Test = (path) => findFiles(path, this.#isFar)?.some(isSuch) ?? true,
  ): boolean {
    if (this.#folders.size > MOST_FOLDERS) return true;
    const names = fileNames(toldFiles(command));
    const patterns = fileNames(command.words.filter(({ isPattern }) => isPattern).map(({ value }) => value));
    // Where the last one is a folder, the others may get there.
    const last = names.at(-1) ?? '';
    const copies = this.#placesOf(last)
      .filter((place) => this.#isFar(place) || !existsSync(place) || existsSync(`${place}/`))
      .flatMap((folder) =>
        names.filter((name) => name !== last && isPath(name)).map((name) => join(folder, basename(name))),
      );
    const placesOf = (list: string[]) => list.flatMap((name) => this.#placesOf(name));
    const places = [...new Set([...placesOf(names), ...copies])];
    for (const place of places) this.#parts += place.split('/').length;
    return (
      this.#parts > MOST_PARTS ||
      places.some(isSuch) ||
      placesOf(patterns.filter((name) => PATTERN.test(name))).some((pattern) => this.#completes(pattern, mayFind))
    );
  }

  #completes(pattern: string, mayFind: Test): boolean {
    const startedAt = process.threadCpuUsage();
    const isFound = this.#searchedMs > LONGEST_SEARCH_MS || mayFind(pattern);
    const { user, system } = process.threadCpuUsage(startedAt);
    this.#searchedMs += (user + system) / 1000;
    return isFound;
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
