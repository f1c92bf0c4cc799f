import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { atomicWriteFile, atomicWriteFileSync } from '../utils/disk/files.ts';
import { finishBeforeEnd } from '../utils/disk/unfinished-work.ts';
import type { CredentialBackend, IsCurrent } from './backend.ts';
import { deriveLegacyKey, deriveMachineKey, getStableMachineId, userMachineId } from './machine-key.ts';
import { withProcessLockSync } from '../utils/disk/process-lock.ts';
import { giveUpCopy, listUntriedCopies, setAside } from './set-aside.ts';
import { encryptStore, readSalt, SALT_SIZE, tryDecrypt, type CredentialStore } from './store-file.ts';
import {
  accountToCredentialId,
  credentialIdToAccount,
  type CredentialId,
  type CredentialListFilter,
  type StoredCredential,
} from './types.ts';

/** Always in the home folder: a second configuration folder shares the user's sign-ins. */
export const credentialsDir = (): string => join(homedir(), '.velto');
export const credentialsFile = (): string => join(credentialsDir(), 'credentials.enc');

const WRITE_LOCK = { abandonedAfterMs: 30_000, patienceMs: 10_000 };

/** What was last seen of the file. Another process may have written since, which the version tells. */
interface Snapshot {
  path: string;
  version: string;
  /** Null when the file is there but is no store of ours. */
  store: CredentialStore | null;
}

interface Change {
  account: string;
  /** Null for a deletion. */
  credential: StoredCredential | null;
  isCurrent?: IsCurrent;
}

/** Keeps every secret in one encrypted file, which only this machine can read. */
export class SecureStorageBackend implements CredentialBackend {
  readonly name = 'secure-storage';
  readonly priority = 100;

  #snapshot: Snapshot | undefined;
  /** The file was opened with a key that is no longer written. */
  #outdated = false;
  /** The file whose copies this start has looked for. */
  #recoveredPath: string | undefined;
  #key: { salt: Buffer; key: Buffer } | undefined;
  /** On their way to the file, and already read from here. */
  readonly #coming = new Set<Change>();
  #written: Promise<unknown> = Promise.resolve();

  async isAvailable(): Promise<boolean> {
    return true;
  }

  async get(id: CredentialId): Promise<StoredCredential | null> {
    return this.getSync(id);
  }

  set(id: CredentialId, credential: StoredCredential, isCurrent?: IsCurrent): Promise<void> {
    return this.#changeLater({ account: credentialIdToAccount(id), credential: { ...credential }, isCurrent });
  }

  async delete(id: CredentialId): Promise<boolean> {
    const account = credentialIdToAccount(id);
    if (!Object.hasOwn(this.#credentials(), account)) return false;
    await this.#changeLater({ account, credential: null });
    return true;
  }

  async list(filter: CredentialListFilter = {}): Promise<CredentialId[]> {
    const wanted = Object.entries(filter).filter(
      ([field, value]) => value && ['type', 'workspaceId', 'name'].includes(field),
    );
    return Object.keys(this.#credentials())
      .map(accountToCredentialId)
      .filter((id) => id !== null)
      .filter((id) => wanted.every(([field, value]) => id[field as keyof CredentialId] === value));
  }

  getSync(id: CredentialId): StoredCredential | null {
    const credentials = this.#credentials();
    const account = credentialIdToAccount(id);
    return Object.hasOwn(credentials, account) ? { ...credentials[account]! } : null;
  }

  setSync(id: CredentialId, credential: StoredCredential): void {
    this.#changeNow({ account: credentialIdToAccount(id), credential: { ...credential } });
  }

  deleteSync(id: CredentialId): boolean {
    const account = credentialIdToAccount(id);
    // Deleting what is not there must neither create a file nor wait for a lock.
    if (!Object.hasOwn(this.#credentials(), account)) return false;
    this.#changeNow({ account, credential: null });
    return true;
  }

  /** Settles when nothing is on its way to the file any more. */
  async written(): Promise<void> {
    await this.#written;
  }

  clearCache(): void {
    this.#snapshot = undefined;
    this.#key = undefined;
  }

  #credentials(): CredentialStore['credentials'] {
    const credentials = this.#readable()?.credentials ?? {};
    if (this.#coming.size === 0) return credentials;
    const next = { ...credentials };
    for (const change of this.#coming) apply(next, change);
    return next;
  }

  #changeNow(change: Change): void {
    this.#change((store) => apply(store.credentials, change));
    // What is still on its way is older.
    for (const coming of this.#coming) if (coming.account === change.account) this.#coming.delete(coming);
  }

  /** On a busy disk the flush can take seconds, in which others are served. */
  #changeLater(change: Change): Promise<void> {
    const previous = this.#written;
    const write = async () => {
      await previous;
      try {
        while (this.#coming.has(change) && !(await this.#tryChange(change)));
      } finally {
        this.#coming.delete(change);
      }
    };
    this.#coming.add(change);
    const written = finishBeforeEnd(write());
    this.#written = written.catch(() => {});
    return written;
  }

  /** False when somebody else has written meanwhile. Nobody has to wait for a lock while the disk is busy. */
  async #tryChange(change: Change): Promise<boolean> {
    const path = credentialsFile();
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    const version = fileVersion(path);
    const store = this.#edit(path, ({ credentials }) => apply(credentials, change));
    if (!store) return true;
    let isWritten = false;
    const onFlushed = (replace: () => void) =>
      this.#locked(() => {
        if (fileVersion(path) !== version || !this.#coming.has(change)) return;
        replace();
        this.#noteSaved(path, store);
        isWritten = true;
      });
    await atomicWriteFile(path, this.#encrypt(store), { mode: 0o600, onFlushed });
    return isWritten;
  }

  /** For reads, a file that cannot be read right now holds nothing; the next call tries again. */
  #readable(): CredentialStore | null {
    let store: CredentialStore | null = null;
    try {
      store = this.#load();
      if (this.#outdated) this.#change(() => true);
      if (!store) setAside(credentialsFile());
      else if (this.#recoverCopies()) store = this.#load();
    } catch {
      // What was read counts, also when it could not be written again with the current key.
    }
    return store;
  }

  /** The system may have failed to tell the machine's id for one start only. True when secrets came back. */
  #recoverCopies(): boolean {
    const path = credentialsFile();
    if (this.#recoveredPath === path) return false;
    this.#recoveredPath = path;
    let recovered = false;
    for (const copy of listUntriedCopies(path)) {
      const old = openCopy(readFileSync(copy));
      if (!old) {
        giveUpCopy(copy);
        continue;
      }
      recovered = this.#change((store) => {
        store.credentials = { ...old.credentials, ...store.credentials };
        return true;
      });
      rmSync(copy, { force: true });
    }
    return recovered;
  }

  #change(edit: (store: CredentialStore) => boolean): boolean {
    return this.#locked((path) => {
      const store = this.#edit(path, edit);
      if (!store) return false;
      atomicWriteFileSync(path, this.#encrypt(store), { mode: 0o600 });
      this.#noteSaved(path, store);
      return true;
    });
  }

  /** The store as it has to be written; nothing where `edit` changes nothing. */
  #edit(path: string, edit: (store: CredentialStore) => boolean): CredentialStore | undefined {
    const now = Date.now();
    const current = this.#load();
    const store = current
      ? structuredClone(current)
      : { version: 1, credentials: {}, metadata: { createdAt: now, updatedAt: now } };
    if (!edit(store)) return undefined;
    store.metadata = { ...store.metadata, updatedAt: now };
    if (!current) {
      setAside(path);
      // Another try makes sense only at another start.
      this.#recoveredPath = path;
    }
    return store;
  }

  #locked<T>(work: (path: string) => T): T {
    const path = credentialsFile();
    return withProcessLockSync(`${path}.lock`, WRITE_LOCK, () => work(path));
  }

  /** Throws when the file exists but cannot be read: a change on top of that would replace what it holds. */
  #load(): CredentialStore | null {
    const path = credentialsFile();
    const version = fileVersion(path);
    if (version === undefined) return null;
    if (this.#snapshot?.path === path && this.#snapshot.version === version) return this.#snapshot.store;
    const store = this.#open(readFileSync(path));
    this.#snapshot = { path, version, store };
    return store;
  }

  #open(file: Buffer): CredentialStore | null {
    this.#outdated = false;
    const salt = readSalt(file);
    const store = salt && tryDecrypt(file, this.#keyFor(salt));
    if (store) return store;
    const older = salt && openWithOlderKeys(file, salt);
    this.#outdated = older !== null;
    if (!older) this.#key = undefined;
    return older;
  }

  #encrypt(store: CredentialStore): Buffer {
    const salt = this.#key?.salt ?? randomBytes(SALT_SIZE);
    return encryptStore(store, this.#keyFor(salt), salt);
  }

  #noteSaved(path: string, store: CredentialStore): void {
    this.#outdated = false;
    this.#snapshot = { path, version: fileVersion(path) ?? '', store };
  }

  #keyFor(salt: Buffer): Buffer {
    if (!this.#key?.salt.equals(salt)) this.#key = { salt, key: deriveMachineKey(getStableMachineId(), salt) };
    return this.#key.key;
  }
}

/** False when it changes nothing. */
function apply(credentials: CredentialStore['credentials'], { account, credential, isCurrent }: Change): boolean {
  const stored = Object.hasOwn(credentials, account) ? credentials[account]! : null;
  if (isCurrent && !isCurrent(stored)) return false;
  if (!credential && !stored) return false;
  if (credential) credentials[account] = credential;
  else delete credentials[account];
  return true;
}

/** A start on which the system did not tell the machine's id wrote with the substitute. */
const openWithOlderKeys = (file: Buffer, salt: Buffer): CredentialStore | null =>
  tryDecrypt(file, deriveMachineKey(userMachineId(), salt)) ?? tryDecrypt(file, deriveLegacyKey(salt));

function openCopy(file: Buffer): CredentialStore | null {
  const salt = readSalt(file);
  return salt && (tryDecrypt(file, deriveMachineKey(getStableMachineId(), salt)) ?? openWithOlderKeys(file, salt));
}

function fileVersion(path: string): string | undefined {
  const stat = statSync(path, { bigint: true, throwIfNoEntry: false });
  return stat && `${stat.ino}:${stat.size}:${stat.mtimeNs}`;
}
