import { readFileSync } from 'node:fs';
import { attempt } from '@velto/core/attempt';
import { readTextFile } from './files.ts';
import { contentInForce, noteUnconfirmed, type Content } from './unconfirmed-changes.ts';
import { unwritten } from './unwritten.ts';

export interface ContentChange {
  path: string;
  before: Content;
  after: Content;
}

/** What is larger is no file of settings. */
const MOST_BYTES = 2 ** 20;

const toContent = (text: string): string => Buffer.from(text).toString('latin1');
export const toText = (content: Content): string => Buffer.from(content ?? '', 'latin1').toString();

export function readContent(path: string): Content {
  const coming = unwritten.get(path);
  if (coming) return coming.text === null ? undefined : toContent(coming.text);
  const bytes = attempt(() => readFileSync(path));
  return bytes && bytes.length <= MOST_BYTES ? bytes.toString('latin1') : undefined;
}

interface Watched {
  /** As it was, or as this program has written it since. */
  content: Content;
  watches: Set<FileWatch>;
}

const watched = new Map<string, Watched>();

/** For a change that the user was asked about. */
export function acceptFile(path: string): void {
  const file = watched.get(path);
  if (file) file.content = readContent(path);
}

/** Before this program writes a file. If others have changed it, that stays to be told. */
export function noteOwnWrite(path: string, text: string): void {
  const file = watched.get(path);
  if (file && readContent(path) === file.content) file.content = toContent(text);
}

interface WatchOptions {
  /** Asked again at each look: others may make new ones. */
  list(): string[];
  /** What this program acts by. Changed by others, it holds only once the user has said yes. */
  followed: readonly string[];
  /** Called when somebody needs such a file that has changed. */
  onNeeded(): void;
}

/** Looks after files that others may change for a while. What this program writes itself is no change. */
export class FileWatch {
  readonly #options: WatchOptions;
  readonly #paths = new Set<string>();

  constructor(options: WatchOptions) {
    this.#options = options;
    for (const path of [...options.list(), ...options.followed]) this.#add(path, readContent(path));
  }

  #add(path: string, content: Content): void {
    const file = watched.get(path) ?? { content, watches: new Set() };
    watched.set(path, file);
    file.watches.add(this);
    this.#paths.add(path);
  }

  /** Each change is told once, also where several watch. */
  takeChanges(): ContentChange[] {
    for (const path of this.#options.list()) if (!this.#paths.has(path)) this.#add(path, undefined);
    return [...this.#paths].flatMap((path) => {
      const file = watched.get(path)!;
      const [before, after] = [file.content, readContent(path)];
      if (before === after) return [];
      file.content = after;
      if (this.#options.followed.includes(path)) noteUnconfirmed(path, before, after);
      return { path, before, after };
    });
  }

  tellNeed(): void {
    this.#options.onNeeded();
  }

  dispose(): void {
    for (const path of this.#paths) {
      const file = watched.get(path)!;
      file.watches.delete(this);
      if (file.watches.size === 0) watched.delete(path);
    }
  }
}

/** The text of a file that this program acts by; undefined where there is none. */
export function readFollowedFile(path: string): string | undefined {
  const text = readTextFile(path);
  if (text !== undefined && text.length > MOST_BYTES) return text;
  const content = text === undefined ? undefined : toContent(text);
  const file = watched.get(path);
  const holds = file ? file.content : content;
  // The user may have edited it themselves, and waits for what it does.
  if (holds !== content) for (const watch of file!.watches) watch.tellNeed();
  const inForce = contentInForce(path, holds);
  return inForce === undefined ? undefined : toText(inForce);
}
