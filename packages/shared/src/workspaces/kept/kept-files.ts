import { existsSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, join, relative, sep } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { attempt } from '@velto/core/attempt';
import { createLogger } from '../../utils/debug.ts';
import { readTextFile, stampOfFile } from '../../utils/disk/files.ts';
import { findGitFolder } from '../../utils/disk/git-folder.ts';
import { noteWorkspaceFolder } from '../../utils/disk/workspace-presence.ts';
import { createPauses, createRests } from '../../utils/pauses.ts';
import { isInRepository } from '../branches.ts';
import { describeRepository, findElsewhereInGit, identifyFolder, isDescribedBy, listInGit } from '../git-answers.ts';
import { hideOwnSettings } from '../git-ignore.ts';
import { getWorkspaceSessionsPath } from '../paths.ts';
import { OWN_FOLDER } from '../places.ts';
import { isOwnEntry, isPartOurs, listParts, PART_FOLDERS, partOf } from './own-parts.ts';
import { canLink, filesBelow, isInStep, linkBelow, linkNew } from './second-names.ts';

const log = createLogger('kept-files');

/** Only a clean-up removes it. By its ending, the ignore files of older versions hide it too. */
const MARK = `${OWN_FOLDER}/kept.jsonl`;
const MARK_TEXT = '{"note":"While this file is here, nothing has cleaned this workspace up."}\n';
const REPOSITORY = 'repository.txt';

const FOLLOW_AFTER_MS = 2000;
/** A chat's folder can hold a whole project. */
const MAX_SHARE_OF_TIME = 0.05;
/** Deleting one folder after the other, a clean-up may not yet have come to all of ours. */
const LONGEST_CLEAN_UP_MS = 120_000;
/** It takes less for the chats alone. */
const CHATS_GO_MS = 10_000;
/** While a stash has the files. */
const ASK_AGAIN_MS = 15_000;

/** Git has none of what it ignores. */
const mayBeInGit = (path: string): boolean =>
  !path.startsWith(OWN_FOLDER) && !/^(?:sessions|canvases)\/|\/runs\//.test(path);

/**
 * Second names of all that a clean-up of the repository would take from a workspace. They cost no space, and a file
 * stays while it has one.
 */
export class KeptFiles {
  readonly #root: string;
  readonly #dataFolder: string;
  #folder: string | undefined;
  readonly #changed = new Set<string>();
  #inGit: ReadonlySet<string> = new Set();
  #indexStamp = '';
  #timer: NodeJS.Timeout | undefined;
  #pauseMs = FOLLOW_AFTER_MS;
  #unsureUntil = 0;
  #askAgainAt = 0;
  #coming: Promise<void> | undefined;

  /** The data folder is the application's own for this workspace. */
  constructor(root: string, dataFolder: string) {
    this.#root = root;
    this.#dataFolder = dataFolder;
    this.#folder = this.#places().find((place) => existsSync(join(place, MARK)));
  }

  /** A file has names on one drive only. */
  #places(): string[] {
    const gitFolder = isInRepository(this.#root) && findGitFolder(this.#root);
    // One repository can hold several workspaces.
    const ofWorkspace = `velto-kept-${basename(this.#dataFolder)}`;
    return [join(this.#dataFolder, 'kept'), ...(gitFolder ? [join(gitFolder, ofWorkspace)] : [])];
  }

  /** Whether a clean-up has been here. It takes the mark before all else, and nobody else deletes it. */
  get isEmptied(): boolean {
    return this.#folder !== undefined && existsSync(this.#root) && !existsSync(join(this.#root, MARK));
  }

  /** Brings all second names in step with what is there. */
  async followAll(): Promise<void> {
    const isUsed = this.#folder !== undefined || existsSync(getWorkspaceSessionsPath(this.#root));
    if (!isUsed || !isInRepository(this.#root) || (this.isEmptied && !(await this.#isReplaced()))) return;
    this.#folder = this.#begin() ?? this.#folder;
    const folder = this.#folder;
    if (!folder) return;
    const description = await describeRepository(this.#root);
    if (!this.#folder) return;
    writeFileSync(join(folder, REPOSITORY), description.join('\n'));
    await this.#leaveToGit();
    const pause = createRests();
    const parts = new Set(listParts(this.#root));
    for (const part of parts) {
      await pause();
      if (!this.#folder) return;
      // Nothing has come or gone beside the file that makes it ours.
      if (!isInStep(join(this.#root, part), join(folder, part)) && !isPartOurs(this.#root, part)) continue;
      for (const _step of this.#follow(part)) await pause();
    }
    await this.#forget([...listParts(folder)].filter((part) => !parts.has(part)));
  }

  /** A clean-up takes none of what git follows, and what others delete there must not come back as the user's. */
  async #leaveToGit(): Promise<void> {
    const gitFolder = isInRepository(this.#root) && findGitFolder(this.#root);
    const stamp = gitFolder ? stampOfFile(join(gitFolder, 'index')) : '';
    if (stamp === this.#indexStamp) return;
    const [before, now] = [this.#inGit, await listInGit(this.#root, PART_FOLDERS)];
    this.#indexStamp = stamp;
    this.#inGit = now;
    for (const path of now) if (!before.has(path)) this.#drop(path);
  }

  #begin(): string | undefined {
    const mark = join(this.#root, MARK);
    hideOwnSettings(this.#root);
    if (!existsSync(mark)) writeFileSync(mark, MARK_TEXT);
    const places = this.#places();
    const usable = places.find((place) => canLink(mark, join(place, MARK)));
    // From when the workspace lay on another drive.
    for (const place of places) if (usable && place !== usable) rmSync(place, { recursive: true, force: true });
    return usable;
  }

  /** What somebody else has deleted. During a clean-up it would look the same. */
  async #forget(gone: readonly string[]): Promise<void> {
    if (gone.length === 0) return;
    await wait(CHATS_GO_MS, undefined, { ref: false });
    const isGone = (part: string) => !this.isEmptied && !existsSync(join(this.#root, part));
    for (const part of gone) if (isGone(part)) this.#drop(part);
  }

  #drop(path: string): void {
    if (this.#folder) rmSync(join(this.#folder, path), { recursive: true, force: true });
  }

  noteSaved(path: string): void {
    const part = this.#partOf(path);
    if (!part) return;
    this.#changed.add(part);
    this.#goOn();
  }

  #goOn(): void {
    if (this.#changed.size > 0) this.#timer ??= setTimeout(() => void this.#followChanged(), this.#pauseMs).unref();
  }

  /** At once: what the user deletes must never come back. */
  noteRemoved(path: string): void {
    const part = this.#partOf(path);
    if (!part) return;
    if (!existsSync(path)) this.#drop(relative(this.#root, path));
    // Of some records, the user's own files stay.
    else if (!isPartOurs(this.#root, part)) this.#drop(part);
  }

  #partOf = (path: string): string | undefined =>
    this.#folder && path.startsWith(this.#root + sep) ? partOf(this.#root, path) : undefined;

  async #followChanged(): Promise<void> {
    const start = performance.now();
    try {
      await this.#leaveToGit();
      const pause = createPauses();
      for (const _step of this.#stepsOfChanged()) await pause();
    } catch (error) {
      log.warn(`Changes in ${this.#root} have no second names yet:`, error);
    }
    this.#pauseMs = Math.max(FOLLOW_AFTER_MS, (performance.now() - start) / MAX_SHARE_OF_TIME);
    this.#timer = undefined;
    this.#goOn();
  }

  *#stepsOfChanged(): Generator<void> {
    for (const part of this.#changed) {
      if (this.isEmptied) return;
      this.#changed.delete(part);
      if (isPartOurs(this.#root, part)) yield* this.#follow(part);
    }
  }

  *#follow(part: string): Generator<void> {
    try {
      if (this.#inGit.has(part)) return;
      const isWanted = (path: string) => isOwnEntry(part, path) && !this.#inGit.has(`${part}/${path}`);
      // A clean-up that comes to the part in this moment must not count as the user's own change.
      const isSettled = Date.now() >= this.#unsureUntil;
      yield* linkBelow(join(this.#root, part), join(this.#folder!, part), isSettled, isWanted);
    } catch (error) {
      log.warn(`${part} has no second name:`, error);
    }
  }

  /** Once a clean-up has been here, all that nobody deleted in the application. */
  bringBack(): Promise<void> {
    this.#coming ??= this.#bringBack().finally(() => (this.#coming = undefined));
    return this.#coming;
  }

  async #bringBack(): Promise<void> {
    const folder = this.#folder;
    const now = Date.now();
    if (!folder || now < this.#askAgainAt) return;
    if (this.isEmptied) {
      this.#askAgainAt = now + ASK_AGAIN_MS;
      // Git could not bring them back out of a stash over ours.
      if (!(await this.#isSame(folder)) || (await findElsewhereInGit(this.#root, [MARK])).size > 0) return;
      this.#askAgainAt = 0;
      this.#unsureUntil = now + LONGEST_CLEAN_UP_MS;
    }
    if (now < this.#unsureUntil) await this.#linkBack(folder);
  }

  async #linkBack(folder: string): Promise<void> {
    const missing = await this.#findMissing(folder);
    if (missing.length === 0) return;
    const elsewhere = await findElsewhereInGit(this.#root, missing.filter(mayBeInGit));
    const pause = createPauses();
    // The mark comes last: cut off before it, the next start goes on.
    for (const path of [...missing.filter((path) => path !== MARK), MARK]) {
      await pause();
      if (!elsewhere.has(path)) attempt(() => linkNew(join(folder, path), join(this.#root, path)));
    }
    noteWorkspaceFolder(this.#root);
    log.info(`What a clean-up took is back in ${this.#root}`);
  }

  /** Whether this is the repository that it was, or another clone of it. Undefined while nobody can say. */
  async #isSame(folder: string): Promise<boolean | undefined> {
    const description = readTextFile(join(folder, REPOSITORY))?.split('\n').filter(Boolean) ?? [];
    const gitFolder = isInRepository(this.#root) && findGitFolder(this.#root);
    if (!gitFolder) return undefined;
    if (description.includes(identifyFolder(gitFolder))) return true;
    // A new clone has its index last.
    const isClone = existsSync(join(gitFolder, 'index')) ? await isDescribedBy(this.#root, description) : undefined;
    // Moved, the workspace goes on elsewhere, with these very files.
    return isClone && statSync(join(folder, MARK)).nlink > 1 ? undefined : isClone;
  }

  /** Somebody works on another project in the place. */
  async #isReplaced(): Promise<boolean> {
    const isReplaced = (await this.#isSame(this.#folder!)) === false;
    if (isReplaced) await this.remove();
    return isReplaced;
  }

  async #findMissing(folder: string): Promise<string[]> {
    const pause = createPauses();
    const missing: string[] = [];
    for (const path of filesBelow(folder)) {
      await pause();
      if (path !== REPOSITORY && !existsSync(join(this.#root, path))) missing.push(path);
    }
    return missing;
  }

  /** For a workspace that is taken off the list. */
  async remove(): Promise<void> {
    const folder = this.#folder;
    this.#folder = undefined;
    if (folder) await rm(folder, { recursive: true, force: true });
  }

  /** With the process, the last changes have to be followed at once. */
  dispose(): void {
    clearTimeout(this.#timer);
    Array.from(this.#stepsOfChanged());
    this.#folder = undefined;
  }
}
