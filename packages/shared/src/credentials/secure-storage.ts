import { randomBytes } from 'node:crypto';
import { readFileSync, rmSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { atomicWriteFileSync } from '../utils/disk/files.ts';
import type { CredentialBackend } from './backend.ts';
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

  async isAvailable(): Promise<boolean> {
    return true;
  }

  async get(id: CredentialId): Promise<StoredCredential | null> {
    return this.getSync(id);
  }

  async set(id: CredentialId, credential: StoredCredential): Promise<void> {
    this.setSync(id, credential);
  }

  async delete(id: CredentialId): Promise<boolean> {
    return this.deleteSync(id);
  }

  async list(filter: CredentialListFilter = {}): Promise<CredentialId[]> {
    const wanted = Object.entries(filter).filter(
      ([field, value]) => value && ['type', 'workspaceId', 'name'].includes(field),
    );
    return Object.keys(this.#readable()?.credentials ?? {})
      .map(accountToCredentialId)
      .filter((id) => id !== null)
      .filter((id) => wanted.every(([field, value]) => id[field as keyof CredentialId] === value));
  }

  getSync(id: CredentialId): StoredCredential | null {
    const store = this.#readable();
    const account = credentialIdToAccount(id);
    return store && Object.hasOwn(store.credentials, account) ? { ...store.credentials[account]! } : null;
  }

  setSync(id: CredentialId, credential: StoredCredential, replaced?: StoredCredential): void {
    const account = credentialIdToAccount(id);
    this.#change((store) => {
      if (replaced && !isDeepStrictEqual(store.credentials[account], replaced)) return false;
      store.credentials[account] = { ...credential };
      return true;
    });
  }

  deleteSync(id: CredentialId): boolean {
    const account = credentialIdToAccount(id);
    // Deleting what is not there must neither create a file nor wait for a lock.
    const current = this.#load();
    if (!current || !Object.hasOwn(current.credentials, account)) return false;
    return this.#change((store) => {
      const held = Object.hasOwn(store.credentials, account);
      delete store.credentials[account];
      return held;
    });
  }

  clearCache(): void {
    this.#snapshot = undefined;
    this.#key = undefined;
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
      const now = Date.now();
      const current = this.#load();
      const store = current
        ? structuredClone(current)
        : { version: 1, credentials: {}, metadata: { createdAt: now, updatedAt: now } };
      if (!edit(store)) return false;
      store.metadata = { ...store.metadata, updatedAt: now };
      if (!current) {
        setAside(path);
        // Another try makes sense only at another start.
        this.#recoveredPath = path;
      }
      this.#save(path, store);
      return true;
    });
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

  #save(path: string, store: CredentialStore): void {
    const salt = this.#key?.salt ?? randomBytes(SALT_SIZE);
    atomicWriteFileSync(path, encryptStore(store, this.#keyFor(salt), salt), { mode: 0o600 });
    this.#outdated = false;
    this.#snapshot = { path, version: fileVersion(path) ?? '', store };
  }

  #keyFor(salt: Buffer): Buffer {
    if (!this.#key?.salt.equals(salt)) this.#key = { salt, key: deriveMachineKey(getStableMachineId(), salt) };
    return this.#key.key;
  }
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
