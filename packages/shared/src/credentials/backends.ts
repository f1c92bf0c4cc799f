import { isDeepStrictEqual } from 'node:util';
import { debug } from '../utils/debug.ts';
import { isAwaited, noteWrite } from '../utils/disk/awaited-writes.ts';
import { mayReceive } from '../utils/network/server-of.ts';
import type { CredentialBackend, IsCurrent } from './backend.ts';
import { SecureStorageBackend } from './secure-storage.ts';
import type { CredentialId, CredentialListFilter, StoredCredential } from './types.ts';
import { UnsavedCredentials } from './unsaved.ts';

/** Reads from every available backend, the preferred one first, and writes to the preferred one. */
export class CredentialBackends {
  #backends: CredentialBackend[] = [];
  #initialized = false;
  #pending: Promise<void> | undefined;
  readonly #candidates: () => CredentialBackend[];
  readonly #unsaved = new UnsavedCredentials((...change) => this.set(...change));

  constructor(candidates: () => CredentialBackend[] = () => [new SecureStorageBackend()]) {
    this.#candidates = candidates;
  }

  get #writeBackend(): CredentialBackend | undefined {
    return this.#backends[0];
  }

  initialize(): Promise<void> {
    return this.#ensureInitialized();
  }

  getActiveBackendName(): string | null {
    return this.#writeBackend?.name ?? null;
  }

  async get(id: CredentialId): Promise<StoredCredential | null> {
    await this.#ensureInitialized();
    for (const backend of this.#backends) {
      const found = await attempt('reading from', backend, () => backend.get(id));
      if (!found) continue;
      debug(`[CredentialManager] Found ${id.type} in ${backend.name}`);
      return this.#unsaved.latest(id, found);
    }
    return this.#unsaved.latest(id, null);
  }

  /**
   * Saves the answer to a refresh, which has used up the stored refresh token. Never fails: until the store takes it,
   * it is kept here and read from here.
   */
  async renew(id: CredentialId, credential: StoredCredential): Promise<void> {
    if (!this.#initialized) await this.#ensureInitialized();
    const stored = this.#read(id);
    await this.#unsaved.save(id, { ...(stored?.servers && { servers: stored.servers }), ...credential }, stored);
  }

  /** Why the latest sign-in of a connection would be lost at the end of this run. */
  getUnsavedReason(connectionSlug: string): string | undefined {
    return this.#unsaved.reasonFor(connectionSlug);
  }

  /** Is read at once, and settles when it is on the disk. */
  async set(id: CredentialId, credential: StoredCredential, isCurrent?: IsCurrent): Promise<void> {
    if (!this.#initialized) await this.#ensureInitialized();
    if (!this.#writeBackend) throw new Error('No writable credential backend available');
    await this.#writeBackend.set(id, credential, isCurrent);
    debug(`[CredentialManager] Saved ${id.type} to ${this.#writeBackend.name}`);
  }

  async delete(id: CredentialId): Promise<boolean> {
    if (!this.#initialized) await this.#ensureInitialized();
    this.#unsaved.forget(id);
    let deleted = false;
    for (const backend of this.#backends) {
      if (!(await attempt('deleting from', backend, () => backend.delete(id)))) continue;
      deleted = true;
      debug(`[CredentialManager] Deleted ${id.type} from ${backend.name}`);
    }
    return deleted;
  }

  async list(filter?: CredentialListFilter): Promise<CredentialId[]> {
    await this.#ensureInitialized();
    const ids = new Map<string, CredentialId>();
    for (const backend of this.#backends) {
      for (const id of (await attempt('listing from', backend, () => backend.list(filter))) ?? []) {
        const key = JSON.stringify(id);
        if (!ids.has(key)) ids.set(key, id);
      }
    }
    return [...ids.values()];
  }

  getSync(id: CredentialId): StoredCredential | null {
    return this.#unsaved.latest(id, this.#read(id));
  }

  /**
   * A secret belongs to the servers that it was given for, however its connection or source came to name another one.
   * Older secrets, which name no server, belong to those that they are first read for.
   */
  getFor(servers: string[], id: CredentialId): StoredCredential | 'foreign' | null {
    const stored = this.getSync(id);
    if (!stored?.value || servers.length === 0) return stored;
    if (stored.servers) return mayReceive(servers, stored.servers) ? stored : 'foreign';
    const isCurrent: IsCurrent = (current) => isDeepStrictEqual(current, stored);
    this.#writeBackend?.set(id, { ...stored, servers }, isCurrent).catch((error: unknown) => {
      debug(`[CredentialManager] The servers of ${id.type} were not noted:`, error);
    });
    return stored;
  }

  #read(id: CredentialId): StoredCredential | null {
    this.#ensureInitializedSync();
    for (const backend of this.#backends) {
      const found = attemptSync('reading from', backend, () => backend.getSync?.(id));
      if (found) return found;
    }
    return null;
  }

  /** Holds everybody up until the disk has it: for what must be there before a file that builds on it is written. */
  setSync(id: CredentialId, credential: StoredCredential): void {
    this.#ensureInitializedSync();
    if (!this.#writeBackend?.setSync) throw new Error('No writable credential backend available');
    this.#writeBackend.setSync(id, credential);
    debug(`[CredentialManager] Saved ${id.type} to ${this.#writeBackend.name}`);
  }

  deleteSync(id: CredentialId): boolean {
    this.#ensureInitializedSync();
    if (isAwaited()) {
      const isHeld = this.#read(id) !== null;
      noteWrite(this.delete(id).then(() => {}));
      return isHeld;
    }
    this.#unsaved.forget(id);
    let deleted = false;
    for (const backend of this.#backends) {
      if (!backend.deleteSync) {
        debug(`[CredentialManager] Backend ${backend.name} does not support synchronous delete`);
        continue;
      }
      if (!attemptSync('deleting from', backend, () => backend.deleteSync?.(id))) continue;
      deleted = true;
      debug(`[CredentialManager] Deleted ${id.type} from ${backend.name}`);
    }
    return deleted;
  }

  /** Settles when nothing is on its way to the disk any more. */
  async written(): Promise<void> {
    for (const backend of this.#backends) await backend.written?.();
  }

  /** For whoever removes the file itself: no copy kept in memory may come back with the next write. */
  clearCache(): void {
    for (const backend of this.#backends) backend.clearCache?.();
  }

  #ensureInitialized(): Promise<void> {
    if (this.#initialized) return Promise.resolve();
    this.#pending ??= this.#initialize().finally(() => (this.#pending = undefined));
    return this.#pending;
  }

  async #initialize(): Promise<void> {
    const available: CredentialBackend[] = [];
    for (const backend of this.#candidates()) {
      if (!(await backend.isAvailable())) continue;
      available.push(backend);
    }
    if (!this.#initialized) this.#install(available);
  }

  #ensureInitializedSync(): void {
    if (!this.#initialized) this.#install([new SecureStorageBackend()]);
  }

  #install(backends: CredentialBackend[]): void {
    for (const { name, priority } of backends) {
      debug(`[CredentialManager] Backend available: ${name} (priority ${priority})`);
    }
    this.#backends = backends.toSorted((a, b) => b.priority - a.priority);
    this.#initialized = true;
    const active = this.getActiveBackendName();
    debug(
      active ? `[CredentialManager] Using backend: ${active}` : '[CredentialManager] WARNING: No backend available.',
    );
  }
}

/** One broken backend must not keep the others from answering. */
async function attempt<T>(action: string, backend: CredentialBackend, work: () => Promise<T>): Promise<T | undefined> {
  try {
    return await work();
  } catch (error) {
    debug(`[CredentialManager] Error ${action} ${backend.name}:`, error);
    return undefined;
  }
}

function attemptSync<T>(action: string, backend: CredentialBackend, work: () => T): T | undefined {
  try {
    return work();
  } catch (error) {
    debug(`[CredentialManager] Error ${action} ${backend.name}:`, error);
    return undefined;
  }
}
