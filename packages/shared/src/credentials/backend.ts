import type { CredentialId, CredentialListFilter, StoredCredential } from './types.ts';

/** Asked about what is stored, at the moment in which it would be replaced. */
export type IsCurrent = (stored: StoredCredential | null) => boolean;

/** A place that can keep secrets. */
export interface CredentialBackend {
  readonly name: string;
  /** The available backend with the highest one receives all writes. */
  readonly priority: number;
  isAvailable(): Promise<boolean>;
  get(id: CredentialId): Promise<StoredCredential | null>;
  /**
   * Settles when it is kept, while others are served. With `isCurrent`, only over what that accepts: another process
   * may have written meanwhile.
   */
  set(id: CredentialId, credential: StoredCredential, isCurrent?: IsCurrent): Promise<void>;
  delete(id: CredentialId): Promise<boolean>;
  list(filter?: CredentialListFilter): Promise<CredentialId[]>;
  getSync?(id: CredentialId): StoredCredential | null;
  setSync?(id: CredentialId, credential: StoredCredential): void;
  deleteSync?(id: CredentialId): boolean;
  /** Settles when nothing is on its way any more. */
  written?(): Promise<void>;
  /** Forgets what was read, so that the next call looks again. */
  clearCache?(): void;
}
