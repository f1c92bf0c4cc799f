import { existsSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { readEntries } from '../utils/disk/entries.ts';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { saveTextFile } from '../utils/disk/file-queue.ts';
import { createFile, readTextFile } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { appendJsonLineSync, readJsonLinesSync } from '../utils/disk/json-lines.ts';
import { requireWorkspacePresent } from '../utils/disk/workspace-presence.ts';
import { tryParseJson } from '../utils/try-parse-json.ts';
import { hideFolder } from '../workspaces/git-ignore.ts';
import { findFreeName, getRecordsPath, isRecordOurs, listRecords } from '../workspaces/records.ts';

const RUNS_DIR = 'runs';
const RUN_LOG = 'run-log.jsonl';
/** The address of the editor for one that does not exist yet. */
const RESERVED_SLUG = 'new';

/** Names come from windows and agents. One that is no single segment finds nothing and can't be written to. */
function pathBelow(folder: string, names: string[]): string | undefined {
  return names.every(isPathSegment) ? join(folder, ...names) : undefined;
}

function pathToWrite(root: string, folder: string, names: string[]): string {
  const path = pathBelow(folder, names);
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
  const entries = readEntries(path);
  return entries
    .filter((entry) => !entry.isFile())
    .map(({ name }) => name)
    .sort();
}

/** The files of one run. */
export class RunFolder<Entry extends object> {
  readonly #root: string;
  readonly #folder: string;
  readonly #names: string[];

  /** The folder holds all records of the kind. */
  constructor(root: string, folder: string, names: string[]) {
    this.#root = root;
    this.#folder = folder;
    this.#names = names;
  }

  path(...file: string[]): string | undefined {
    return pathBelow(this.#folder, [...this.#names, ...file]);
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
    appendJsonLineSync(this.#pathToWrite(RUN_LOG), entry);
  }

  /** A line that a crash cut off costs only itself. */
  readLog(): Entry[] {
    return this.logPath ? (readJsonLinesSync(this.logPath) as Entry[]) : [];
  }

  write(file: string[], value: object): void {
    void createFile(this.#pathToWrite(...file), JSON.stringify(value, null, 2));
  }

  #pathToWrite(...file: string[]): string {
    const path = pathToWrite(this.#root, this.#folder, [...this.#names, ...file]);
    hideFolder(dirname(this.path()!));
    return path;
  }

  /** A damaged file reads as a missing one. */
  read<T>(file: string[]): T | undefined {
    const value = tryParseJson(readText(this.path(...file)) ?? '');
    return isRecord(value) ? (value as T) : undefined;
  }
}

/** How tasks and flows lie in a workspace: `<folder>/<slug>/<file>`, and `runs/<id>/` beside the file. */
export class SpecFolders<Entry extends object> {
  readonly #kind: 'flow' | 'task';
  readonly #file: string;

  constructor(kind: 'flow' | 'task', file: string) {
    this.#kind = kind;
    this.#file = file;
  }

  specPath(root: string, slug: string): string | undefined {
    return pathBelow(getRecordsPath(root, this.#kind), [slug, this.#file]);
  }

  listSlugs(root: string): string[] {
    return listRecords(root, this.#kind).toSorted();
  }

  /** For one that is saved: its own slug, or a free one when nobody has saved it before. */
  slugFor(root: string, wanted: string, isNew = true): string {
    if (!isNew && isRecordOurs(root, this.#kind, wanted)) return wanted;
    return findFreeName(root, this.#kind, wanted, (slug) => slug === RESERVED_SLUG);
  }

  readSpec(root: string, slug: string): string | undefined {
    return isRecordOurs(root, this.#kind, slug) ? readText(this.specPath(root, slug)) : undefined;
  }

  writeSpec(root: string, slug: string, text: string): void {
    saveTextFile(pathToWrite(root, getRecordsPath(root, this.#kind), [slug, this.#file]), text);
  }

  /** The oldest first. */
  listRunIds(root: string, slug: string): string[] {
    return listFolders(pathBelow(getRecordsPath(root, this.#kind), [slug, RUNS_DIR]));
  }

  run(root: string, slug: string, runId: string): RunFolder<Entry> {
    return new RunFolder(root, getRecordsPath(root, this.#kind), [slug, RUNS_DIR, runId]);
  }
}
