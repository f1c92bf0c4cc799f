import { messageOf } from '../utils/message-of.ts';
import type { IsCurrent } from './backend.ts';
import { credentialIdToAccount, type CredentialId, type StoredCredential } from './types.ts';

const RETRY_AFTER_MS = 60_000;

interface Unsaved {
  credential: StoredCredential;
  /** What the store may hold in its place. Anything else is a later sign-in. */
  outdated: ReadonlySet<string>;
  reason: string;
  triedAt: number;
}

type Write = (id: CredentialId, credential: StoredCredential, isCurrent: IsCurrent) => Promise<void>;

/** The servers are noted on the way, which makes no other sign-in of it. */
const textOf = (stored: StoredCredential | null): string => JSON.stringify(stored && { ...stored, servers: undefined });

/** Credentials that nobody gives out twice, until the store takes them. */
export class UnsavedCredentials {
  readonly #held = new Map<string, Unsaved>();
  readonly #write: Write;

  constructor(write: Write) {
    this.#write = write;
  }

  save(id: CredentialId, credential: StoredCredential, stored: StoredCredential | null): Promise<void> {
    const account = credentialIdToAccount(id);
    const outdated = new Set(this.#held.get(account)?.outdated).add(textOf(stored));
    this.#held.set(account, { credential, outdated, reason: '', triedAt: 0 });
    return this.#try(id, account);
  }

  /** What counts for the one that the store has: a later sign-in or a deletion goes before what is held here. */
  latest(id: CredentialId, stored: StoredCredential | null): StoredCredential | null {
    const account = credentialIdToAccount(id);
    const held = this.#held.get(account);
    // A store that can't be read right now looks empty, too.
    if (!held || (!stored && !held.outdated.has('null'))) return stored;
    const found = textOf(stored);
    // On its way to the disk, which may still refuse it.
    if (found === textOf(held.credential)) return stored;
    if (!held.outdated.has(found)) {
      this.#held.delete(account);
      return stored;
    }
    if (Date.now() - held.triedAt > RETRY_AFTER_MS) void this.#try(id, account);
    return { ...held.credential };
  }

  forget(id: CredentialId): void {
    this.#held.delete(credentialIdToAccount(id));
  }

  /** Why the credentials of a connection can't be saved. */
  reasonFor(connectionSlug: string): string | undefined {
    return this.#held.get(credentialIdToAccount({ type: 'llm_oauth', connectionSlug }))?.reason;
  }

  async #try(id: CredentialId, account: string): Promise<void> {
    const held = this.#held.get(account)!;
    held.triedAt = Date.now();
    try {
      await this.#write(id, held.credential, (stored) => held.outdated.has(textOf(stored)));
      if (this.#held.get(account) === held) this.#held.delete(account);
    } catch (error) {
      held.reason = messageOf(error);
      console.error(`[credentials] A renewed sign-in could not be saved and is kept in memory (${id.type}):`, error);
    }
  }
}
