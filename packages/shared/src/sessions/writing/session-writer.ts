import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { debug } from '../../utils/debug.ts';
import { toPortablePath } from '../../utils/paths.ts';
import { stampOfFile } from '../../utils/disk/files.ts';
import { isProcessLockHeld, withProcessLock } from '../../utils/disk/process-lock.ts';
import {
  createSessionHeader,
  getHeaderMetadataSignature,
  getStoredStatus,
  mergeHeaderWithExternalMetadata,
} from '../format/header.ts';
import { readHeaderLine, readSessionFile, sessionLines } from '../format/jsonl.ts';
import { announceSessionMetadata } from '../operations/metadata-events.ts';
import type { SessionMetadataChanges } from '../operations/metadata-events.ts';
import { ensureSessionDir, getSessionFilePath, getSessionPath } from '../paths.ts';
import { followWorkspace, makeSessionPathPortable } from '../format/portable-path.ts';
import { pickSessionFields } from '../types.ts';
import type { SessionHeader, StoredMessage, StoredSession } from '../types.ts';
import { appendLine } from './append-line.ts';
import { isSessionDeleted } from './deleted-sessions.ts';
import { findOutsideChanges, readChanges } from './outside-changes.ts';
import { recoverSession } from './recovery.ts';
import { joinLines, readRest, replaceFile, type Content } from './replace-file.ts';
import { keepUnreadableFile } from './unreadable-files.ts';

/** Covers the time from reading the header on disk to the rename. The hidden name keeps it out of bundles. */
const LOCK_NAME = '.session.lock';
/**
 * The lock of a process that died is free at once; the times are for one that hangs, or whose number was given anew.
 */
const LOCK = { abandonedAfterMs: 120_000, patienceMs: 130_000, folderMustExist: true };

/** Whoever takes over an abandoned lock puts it aside under a longer name. */
export const isLockFile = (name: string): boolean => name.startsWith(LOCK_NAME);

/** True while any process saves the session. */
export const isSessionLocked = (sessionDir: string): boolean => isProcessLockHeld(join(sessionDir, LOCK_NAME), LOCK);

/** Saves one session, and keeps what somebody else changed in its header since this process last knew it. */
export class SessionWriter {
  readonly root: string;
  readonly id: string;
  readonly folder: string;
  /** Metadata signature of the header last written. */
  signature?: string;
  /** The header as last read or written here: what differs on disk was changed by someone else. */
  #known?: SessionHeader;
  /** Tells the file as it was last read or written here from one that somebody else has put in its place. */
  #stamp = '';
  /** The messages as last written here: one of them that is in the file alone was removed since. */
  #savedIds: string[] = [];
  /** While this computer slept, another one may have taken the lock for abandoned. */
  #isHeld = () => true;
  readonly #onOutsideChanges: (changes: SessionMetadataChanges) => void;

  constructor(root: string, id: string, onOutsideChanges: (changes: SessionMetadataChanges) => void) {
    this.root = root;
    this.id = id;
    this.folder = getSessionPath(root, id);
    this.#onOutsideChanges = onOutsideChanges;
  }

  forget(): void {
    this.signature = undefined;
    this.#known = undefined;
    this.#stamp = '';
  }

  /** The file holds what is known here, or will in a moment. */
  noteContent(): void {
    this.#stamp = this.#readStamp();
  }

  /** Somebody else has written the file since: it may hold messages that nobody here knows. */
  get isReplaced(): boolean {
    const stamp = this.#stamp && this.#readStamp();
    return stamp !== '' && stamp !== this.#stamp;
  }

  #readStamp = (): string => stampOfFile(getSessionFilePath(this.root, this.id));

  noteLoaded(header: SessionHeader): void {
    this.#takeOver(header);
    this.#known = header;
  }

  /**
   * Replaces the whole file, but for messages that another process has added meanwhile. Does nothing for a session that
   * was deleted.
   */
  save(session: StoredSession): Promise<void> {
    return this.#underLock(async (file) => {
      const added = this.isReplaced ? this.#readAdded(file, session.messages) : [];
      // In the order of time; one without a time stays where it is.
      const messages = added.reduce((all, message) => {
        const before = all.findLastIndex(({ timestamp }) => (timestamp ?? 0) <= (message.timestamp ?? 0));
        return all.toSpliced(before + 1, 0, message);
      }, session.messages);
      const header = this.#mergeWithDisk(createSessionHeader(makePathsPortable({ ...session, messages })), file);
      await this.#replace(file, header, joinLines(sessionLines(header, messages, this.folder)));
      this.#savedIds = session.messages.map(({ id }) => id);
      // Else the file goes on counting as replaced, until who holds the session has read what was added.
      if (!added.length) this.noteContent();
    });
  }

  #readAdded(file: string, messages: StoredMessage[]): StoredMessage[] {
    const known = new Set([...this.#savedIds, ...messages.map(({ id }) => id)]);
    return readSessionFile(file)?.session.messages.filter(({ id }) => !known.has(id)) ?? [];
  }

  /** Changes the header and copies the messages unread: a label costs the same in a short session and in a long one. */
  async saveChanges(changes: SessionMetadataChanges): Promise<void> {
    // Unlike a whole session, they can't bring a vanished folder back.
    if (!existsSync(getSessionFilePath(this.root, this.id)) && !isSessionDeleted(this.folder)) {
      throw new Error(`The session's file is missing from ${this.folder}`);
    }
    await this.#underLock(async (file) => {
      if (!readDiskHeader(file)) return this.#saveRecovered(file, changes);
      const { header: disk, length } = readHeaderLine(file);
      this.#takeOver(disk, changes);
      const header = changeHeader(this.root, disk, changes);
      const line = `${makeSessionPathPortable(JSON.stringify(header), this.folder)}\n`;
      await this.#replace(file, header, readRest(file, length, line));
    });
  }

  /** Adds a message behind those in the file; the header follows with the next save. Tells whether it was added. */
  async append(message: StoredMessage): Promise<boolean> {
    let isAdded = false;
    await this.#underLock(async (file) => {
      isAdded = await appendLine(file, makeSessionPathPortable(JSON.stringify(message), this.folder));
    });
    return isAdded;
  }

  async #saveRecovered(file: string, changes: SessionMetadataChanges): Promise<void> {
    const recovered = recoverSession(this.root, this.id);
    if (!recovered) throw new Error(`The session's file cannot be read: ${file}`);
    // What this process knew of the header is more than the messages tell.
    const header = changeHeader(this.root, { ...recovered.header, ...this.#known }, changes);
    await this.#replace(file, header, joinLines(sessionLines(header, recovered.session.messages, this.folder)));
  }

  async #underLock(write: (file: string) => Promise<void>): Promise<void> {
    if (isSessionDeleted(this.folder)) return;
    ensureSessionDir(this.root, this.id);
    try {
      await withProcessLock(join(this.folder, LOCK_NAME), LOCK, async (isHeld) => {
        this.#isHeld = isHeld;
        const { isReplaced } = this;
        await write(getSessionFilePath(this.root, this.id));
        if (!isReplaced) this.noteContent();
      });
    } catch (error) {
      if (!isSessionDeleted(this.folder)) throw error;
    }
  }

  async #replace(file: string, header: SessionHeader, content: Content): Promise<void> {
    const before = { signature: this.signature, known: this.#known };
    // Set before the file changes, so that a watcher's notice of this very write finds it.
    this.signature = getHeaderMetadataSignature(header);
    this.#known = header;
    try {
      const isWanted = () => !isSessionDeleted(this.folder);
      const replaced = await replaceFile(file, content, () => isWanted() && this.#isHeld());
      if (replaced) debug(`[PersistenceQueue] Wrote session ${this.id}`);
      // What that has written meanwhile would be lost. The next save finds it.
      else if (isWanted()) throw new Error(`Another computer has taken over ${file}`);
    } catch (error) {
      // The file still holds the old header; taking it for someone else's edit would bring old titles and labels back.
      this.signature = before.signature;
      this.#known = before.known;
      throw error;
    }
  }

  #mergeWithDisk(local: SessionHeader, file: string): SessionHeader {
    const disk = readDiskHeader(file);
    if (!disk) return local;
    const changed = this.#known ? findOutsideChanges(this.#known, disk) : [];
    this.#logMismatch(local, disk, changed.length > 0);
    this.#takeOver(disk);
    return mergeHeaderWithExternalMetadata(local, disk, changed);
  }

  /** Whoever holds the session in memory knows only the old values, and would bring them back with the next save. */
  #takeOver(disk: SessionHeader, except: SessionMetadataChanges = {}): void {
    if (!this.#known) return;
    const changed = findOutsideChanges(this.#known, disk).filter((field) => !(field in except));
    if (changed.length === 0) return;
    const changes = readChanges(disk, changed);
    this.#onOutsideChanges(changes);
    announceSessionMetadata(this.root, this.id, changes);
  }

  #logMismatch(local: SessionHeader, disk: SessionHeader, external: boolean): void {
    if (getHeaderMetadataSignature(disk) === getHeaderMetadataSignature(local)) return;
    const preserved = external ? 'disk preserved' : 'local preserved';
    const previous = this.signature?.slice(0, 12) ?? '<none>';
    debug(`[PersistenceQueue] Session ${this.id} metadata mismatch detected (${preserved}, previousSig=${previous})`);
  }
}

function readDiskHeader(file: string): SessionHeader | undefined {
  try {
    return readHeaderLine(file).header;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') keepUnreadableFile(file);
    return undefined;
  }
}

function changeHeader(root: string, disk: SessionHeader, changes: SessionMetadataChanges): SessionHeader {
  const { messageCount, lastMessageRole, preview, tokenUsage, lastFinalMessageId, awaitsUser } = disk;
  const computed = { messageCount, lastMessageRole, preview, tokenUsage, lastFinalMessageId, awaitsUser };
  const fields = pickSessionFields({
    ...disk,
    sessionStatus: getStoredStatus(disk),
    ...makePathsPortable({
      ...followWorkspace(disk, disk.workspaceRootPath, root),
      workspaceRootPath: root,
      ...changes,
    }),
    // Else, after the clock was set back, the messages would count as added since.
    lastUsedAt: Math.max(Date.now(), disk.lastUsedAt ?? 0),
  });
  return { ...fields, ...computed };
}

function makePathsPortable<T extends SessionMetadataChanges>(fields: T): T {
  const portable = { ...fields };
  for (const field of ['workspaceRootPath', 'workingDirectory', 'sdkCwd'] as const) {
    if (portable[field]) portable[field] = toPortablePath(portable[field]);
  }
  return portable;
}
