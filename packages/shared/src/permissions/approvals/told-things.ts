import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, relative, resolve } from 'node:path';
import { commandBaseName, LINE_START, toCommand, type ShellWord, type SimpleCommand } from '../commands/index.ts';
import { expandHome } from '../gate/mode-paths.ts';
import { findFiles } from './found-files.ts';
import { NETWORK_COMMANDS } from './permission-commands.ts';
import { actOf } from './told-acts.ts';
import { namedHostIn, hostsIn } from './told-hosts.ts';
import { argumentsOf, isText, withoutAddresses } from './told-texts.ts';

/** What a program is told. */
export interface Told {
  places: string[];
  /** What only the program knows how to take, each as it stands. */
  texts: string[];
  /** Where the texts would lead if they were names of files, which may be anything. */
  textPlaces?: string[];
  /** The whole line, where mere words say what the program does. It is one of the texts. */
  act?: string | undefined;
}

/** The value of a short option may stand right behind it: "-C/a", "-xC../a". */
function gluedTo(option: string): string[] {
  const letters = /^-[a-zA-Z]{1,8}/.exec(option)?.[0].length ?? 0;
  const values = Array.from({ length: Math.max(letters - 1, 0) }, (_, index) => option.slice(index + 2));
  // "-Isrc/a" may also be read as "/a", if there is such a thing.
  return values.filter((value) => !isAbsolute(value) || existsSync(`/${value.split('/')[1]}`));
}

/** Of "C:/a" on Windows, the letter belongs to the path. */
const COLON = process.platform === 'win32' ? String.raw`(?<!\b[A-Za-z]):` : ':';
/** As in "--output=a", "-v/a:/b", "@a" and "[/a]". */
const BETWEEN_NAMES = new RegExp(String.raw`(?:[=,;@#\s]|${COLON})+|[[{](?=[~/.])`);

const namesIn = (word: string): string[] =>
  [word, ...withoutAddresses(word).split(BETWEEN_NAMES)]
    .flatMap((name) => (name.startsWith('-') ? gluedTo(name) : name))
    .filter((name) => name !== '' && name !== '/dev/null');

/** As a file it would make a repository of its folder. */
const IS_COMMIT = /^(?:\w+\/)?HEAD$/;

/**
 * "~ada" is another's home folder, "~-" and "~1" are where the shell was before, and what programs have open lies
 * anywhere.
 */
const IN_SOME_FOLDER = /^~(?:[a-z_+-]|\d+(?:\/|$))|^\/(?:proc|dev\/(?!std(?:out|err)$|tty$))/i;
const MOVES = /^(?:cd|chdir|pushd|popd)$/;

const PRINTS = /^(?:echo|printf)$/;
/** As an answer to a question: "echo y". */
const PRINTS_WORD = /^(?:-n )?(?:'?%s(?:\\n)?'? )?[\w.-]*(?:\\n)?$/;

/** As in "--output=a", "-o/a", "file:///a" and "@a", and in a program's own script. */
const BEFORE_NAME = new RegExp(String.raw`[\s=,;@'"]+|${COLON}(?=/)|^-\w(?=[\\/])`);
/** Each part of a path costs a look at the disk, and braces make many long ones of a few words. */
const MOST_PARTS = 30_000;

const IN_OTHER_FOLDER = /^~[^/]+\/?/;

/** "~ada/a" lies in a home folder, and "~-/a" where the shell was before. */
export function placesIn(folders: readonly string[], name: string): string[] {
  const path = expandHome(name);
  if (isAbsolute(path)) return [path];
  const around = IN_OTHER_FOLDER.test(path) ? [homedir(), ...folders] : folders;
  return around.map((folder) => `${folder}/${path.replace(IN_OTHER_FOLDER, '')}`);
}

export interface Folders {
  workingDirectory: string;
  /** Where the line starts, if not there. */
  shellFolder?: string | undefined;
}

/** A line that goes through more folders is no daily one. */
const MOST_FOLDERS = 50;
/** Each costs a look at the disk. */
const MOST_PLACES = 3000;
/** Each may go through hundreds of folders. */
const MOST_PATTERNS = 50;

/** Follows a line from command to command, and through the folders in which each of them may run. */
export class ToldThings {
  readonly #isFar: (path: string) => boolean;
  readonly #foldersAfter = new Map<SimpleCommand, readonly string[]>();
  /** Where the command is that was followed last. */
  #folders: readonly string[];
  #places = 0;
  #patterns = 0;
  #parts = 0;

  constructor(shellFolder: string, isFar: (path: string) => boolean) {
    this.#isFar = isFar;
    this.#folders = [resolve(shellFolder)];
    this.#foldersAfter.set(LINE_START, this.#folders);
  }

  follow(command: SimpleCommand): void {
    const { name, after = [LINE_START] } = command;
    this.#folders = [...new Set([...after].flatMap((last) => this.#foldersAfter.get(last) ?? []))];
    this.#foldersAfter.set(command, MOVES.test(name) ? this.#enter(command) : this.#folders);
  }

  #enter({ name, words }: SimpleCommand): readonly string[] {
    if (this.#folders.length > MOST_FOLDERS) return this.#folders;
    const target = words.length > 1 ? words.at(-1)!.value : '~';
    const goesBack = name === 'popd' || (name === 'pushd' && words.length === 1) || /^[-~+][+-]?\d*$/.test(target);
    if (goesBack && target !== '~') return [...new Set([...this.#foldersAfter.values()].flat())];
    const places = this.#placesOf(target).map((place) => resolve(place));
    const entered = places.flatMap((place) => findFiles(place, this.#isFar) ?? []);
    const isThere = (folder: string) => this.#isFar(folder) || existsSync(folder);
    // A folder that the line itself makes may be missing yet, and where it can't be made the shell stays.
    return entered.length > 0 && entered.every(isThere) ? entered : [...this.#folders, ...places, ...entered];
  }

  /**
   * All that words may lead to, whatever the program makes of them: each as it stands, and what it holds. Undefined where
   * that is too much.
   */
  pathsIn(words: readonly ShellWord[]): string[] | undefined {
    const names = new Set(words.flatMap(({ value }) => [value, ...value.split(BEFORE_NAME)]));
    const everywhere = [...new Set([...this.#foldersAfter.values()].flat())];
    const paths = [...names].flatMap((name) => placesIn(IN_OTHER_FOLDER.test(name) ? everywhere : this.#folders, name));
    for (const path of paths) this.#parts += path.split('/').length;
    return this.#parts > MOST_PARTS || this.#folders.length > MOST_FOLDERS ? undefined : paths;
  }

  /** Undefined where that can't be told before the program runs. */
  of(program: SimpleCommand): Told | undefined {
    const words = this.#complete(program.words);
    if (!words || this.#folders.length > MOST_FOLDERS) return undefined;
    const folders = this.#folders;
    const args = argumentsOf(toCommand(words));
    const texts = args.filter((arg) => isText(program.name, arg, folders));
    const names = args
      .filter((arg) => !texts.includes(arg))
      .flatMap(({ value }) => namesIn(value))
      .filter((name) => !(program.name === 'git' && IS_COMMIT.test(name)));
    const act = actOf(toCommand(words), folders);
    const input = this.#inputOf(program, act !== undefined);
    if (names.some((name) => IN_SOME_FOLDER.test(name))) return undefined;
    const places = [...folders, ...names.flatMap((name) => this.#placesOf(name)), ...input.places];
    this.#places += places.length;
    if (this.#places > MOST_PLACES) return undefined;
    return {
      act,
      places: [...new Set(places)],
      textPlaces: texts.flatMap(({ value }) => this.#placesOf(value)),
      texts: [
        ...this.#identitiesOf(program.name),
        ...namedHostIn(program),
        ...(act === undefined ? [] : [act]),
        ...args.flatMap(({ value }) => hostsIn(value)),
        ...texts.map(({ option, value }) => `${option} ${value}`.trim()),
        ...input.texts,
      ],
    };
  }

  /** "./build" is another program in another folder. */
  #identitiesOf(name: string): string[] {
    return name.includes('/') && !isAbsolute(name) ? this.#folders.map((folder) => resolve(folder, name)) : [];
  }

  #placesOf(name: string): string[] {
    const path = expandHome(name);
    return isAbsolute(path) ? [path] : this.#folders.map((folder) => `${folder}/${path}`);
  }

  /** With the names that the shell will put in the place of a pattern. One like an option would be taken for one. */
  #complete(words: readonly ShellWord[]): ShellWord[] | undefined {
    const completed: ShellWord[] = [];
    for (const word of words) {
      if (word.isSplit) return undefined;
      const found = word.isPattern ? this.#find(word.value) : [word.value];
      if (!found || (word.isPattern && found.some((name) => name.startsWith('-')))) return undefined;
      completed.push(...found.map((value) => ({ ...word, value })));
    }
    return completed;
  }

  #find(pattern: string): string[] | undefined {
    const names: string[] = [];
    this.#patterns += this.#folders.length;
    if (this.#patterns > MOST_PATTERNS) return undefined;
    for (const folder of this.#folders) {
      const path = expandHome(pattern);
      const found = findFiles(isAbsolute(path) ? path : `${folder}/${path}`, this.#isFar);
      if (!found) return undefined;
      names.push(...found.map((place) => (isAbsolute(path) ? place : relative(folder, place))));
    }
    return names.length > 0 ? names : [pattern];
  }

  /** What other commands of the line give to the program, which may do as it says, or send it off. */
  #inputOf({ words, text, fedBy }: SimpleCommand, mayAct: boolean): Told {
    const told: Told = { places: [], texts: [] };
    const hasFile = words.slice(1).some(({ value }) => !/^-|^\/(?:dev\/(?:stdin|fd)|proc)\b/.test(value));
    for (const source of fedBy?.() ?? []) {
      const base = commandBaseName(source.name);
      const args = source.words.slice(1).map(({ value }) => value);
      const isPrinted = PRINTS.test(base);
      if (mayAct || NETWORK_COMMANDS.has(base) || !hasFile || (isPrinted && !PRINTS_WORD.test(args.join(' ')))) {
        told.texts.push(`${source.text} | ${text}`);
      } else if (!isPrinted) {
        told.places.push(...args.flatMap((value) => namesIn(value)).flatMap((name) => this.#placesOf(name)));
      }
    }
    return told;
  }
}
