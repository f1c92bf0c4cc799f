import { existsSync, readdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { saveTextFile } from '../utils/disk/file-queue.ts';
import { createFile, readTextFile } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { appendJsonLineSync, readJsonLinesSync } from '../utils/disk/json-lines.ts';
import { isFreeFolder } from '../utils/disk/names-in.ts';
import { requireWorkspacePresent } from '../utils/disk/workspace-presence.ts';
import { tryParseJson } from '../utils/try-parse-json.ts';

const RUNS_DIR = 'runs';
const RUN_LOG = 'run-log.jsonl';
/** The address of the editor for one that does not exist yet. */
const RESERVED_SLUG = 'new';

/** Names come from windows and agents. One that is no single segment finds nothing and can't be written to. */
function pathBelow(root: string, names: string[]): string | undefined {
  return names.every(isPathSegment) ? join(root, ...names) : undefined;
}

function pathToWrite(root: string, names: string[]): string {
  const path = pathBelow(root, names);
  if (!path) throw new Error(`Invalid name in ${JSON.stringify(names)}`);
  requireWorkspacePresent(root);
  makeFolder(dirname(path));
  return path;
}

function readText(path: string | undefined): string | undefined {
  return path && readTextFile(path);
}

function listFolders(path: string | undefined): string[] {
  if (!path || !existsSync(path)) return [];
  const entries = readdirSync(path, { withFileTypes: true });
  return entries
    .filter((entry) => !entry.isFile())
    .map(({ name }) => name)
    .sort();
}

/** The files of one run. */
export class RunFolder<Entry extends object> {
  readonly #root: string;
  readonly #names: string[];

  constructor(root: string, names: string[]) {
    this.#root = root;
    this.#names = names;
  }

  path(...file: string[]): string | undefined {
    return pathBelow(this.#root, [...this.#names, ...file]);
  }

  get logPath(): string | undefined {
    return this.path(RUN_LOG);
  }

  /** Writes down a run's start, whole or not at all: the newest folder would pass for the last run. */
  begin(record: () => void): void {
    try {
      record();
    } catch (error) {
      const path = this.path();
      if (path) rmSync(path, { recursive: true, force: true });
      throw error;
    }
  }

  append(entry: Entry): void {
    appendJsonLineSync(pathToWrite(this.#root, [...this.#names, RUN_LOG]), entry);
  }

  /** A line that a crash cut off costs only itself. */
  readLog(): Entry[] {
    return this.logPath ? (readJsonLinesSync(this.logPath) as Entry[]) : [];
  }

  write(file: string[], value: object): void {
    const path = pathToWrite(this.#root, [...this.#names, ...file]);
    void createFile(path, JSON.stringify(value, null, 2));
  }

  /** A damaged file reads as a missing one. */
  read<T>(file: string[]): T | undefined {
    const value = tryParseJson(readText(this.path(...file)) ?? '');
    return isRecord(value) ? (value as T) : undefined;
  }
}

/** How tasks and flows lie in a workspace: `<folder>/<slug>/<file>`, and `runs/<id>/` beside the file. */
export class SpecFolders<Entry extends object> {
  readonly #folder: string;
  readonly #file: string;

  constructor(folder: string, file: string) {
    this.#folder = folder;
    this.#file = file;
  }

  path(root: string, slug: string): string | undefined {
    return pathBelow(root, [this.#folder, slug]);
  }

  specPath(root: string, slug: string): string | undefined {
    return pathBelow(root, [this.#folder, slug, this.#file]);
  }

  listSlugs(root: string): string[] {
    return listFolders(join(root, this.#folder)).filter((slug) => existsSync(this.specPath(root, slug) ?? ''));
  }

  /** The slug itself, else the first of "slug-2", "slug-3" and so on that nothing has. */
  freeSlug(root: string, wanted: string): string {
    const isFree = (slug: string) => slug !== RESERVED_SLUG && isFreeFolder(join(root, this.#folder, slug));
    let slug = wanted;
    for (let number = 2; !isFree(slug); number++) slug = `${wanted}-${number}`;
    return slug;
  }

  readSpec(root: string, slug: string): string | undefined {
    return readText(this.specPath(root, slug));
  }

  writeSpec(root: string, slug: string, text: string): void {
    saveTextFile(pathToWrite(root, [this.#folder, slug, this.#file]), text);
  }

  /** The oldest first. */
  listRunIds(root: string, slug: string): string[] {
    return listFolders(pathBelow(root, [this.#folder, slug, RUNS_DIR]));
  }

  run(root: string, slug: string, runId: string): RunFolder<Entry> {
    return new RunFolder(root, [this.#folder, slug, RUNS_DIR, runId]);
  }
}
