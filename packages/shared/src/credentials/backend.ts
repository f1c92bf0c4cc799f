import type { CredentialId, CredentialListFilter, StoredCredential } from './types.ts';

/** A place that can keep secrets. */
export interface CredentialBackend {
  readonly name: string;
  /** The available backend with the highest one receives all writes. */
  readonly priority: number;
  isAvailable(): Promise<boolean>;
  get(id: CredentialId): Promise<StoredCredential | null>;
  set(id: CredentialId, credential: StoredCredential): Promise<void>;
  delete(id: CredentialId): Promise<boolean>;
  list(filter?: CredentialListFilter): Promise<CredentialId[]>;
  getSync?(id: CredentialId): StoredCredential | null;
  /** With `replaced`, only where that still stands: another process may have renewed it meanwhile. */
  setSync?(id: CredentialId, credential: StoredCredential, replaced?: StoredCredential): void;
  deleteSync?(id: CredentialId): boolean;
  /** Forgets what was read, so that the next call looks again. */
  clearCache?(): void;
}
