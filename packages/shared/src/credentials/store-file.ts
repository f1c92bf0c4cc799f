/** The byte layout of `credentials.enc`: a 64-byte header, then IV, authentication tag and ciphertext. */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { StoredCredential } from './types.ts';

export interface CredentialStore {
  version: number;
  /** By account key, in the order of their first saving. */
  credentials: Record<string, StoredCredential>;
  metadata: { createdAt: number; updatedAt: number };
}

const MAGIC_BYTES = Buffer.from('VELTO01\0', 'latin1');
const FLAGS_OFFSET = 8;
const SALT_OFFSET = 12;
const HEADER_SIZE = 64;
const IV_SIZE = 12;
const AUTH_TAG_SIZE = 16;
export const SALT_SIZE = 32;

/** The salt of a file that has the form of a store, or null for anything else. */
export function readSalt(file: Buffer): Buffer | null {
  if (file.length < HEADER_SIZE + IV_SIZE + AUTH_TAG_SIZE) return null;
  if (!file.subarray(0, MAGIC_BYTES.length).equals(MAGIC_BYTES)) return null;
  return Buffer.from(file.subarray(SALT_OFFSET, SALT_OFFSET + SALT_SIZE));
}

/** Null when the key is not the file's, or what it opens is no store. */
export function tryDecrypt(file: Buffer, key: Buffer): CredentialStore | null {
  const tagOffset = HEADER_SIZE + IV_SIZE;
  const textOffset = tagOffset + AUTH_TAG_SIZE;
  try {
    const options = { authTagLength: AUTH_TAG_SIZE };
    const decipher = createDecipheriv('aes-256-gcm', key, file.subarray(HEADER_SIZE, tagOffset), options);
    decipher.setAuthTag(file.subarray(tagOffset, textOffset));
    const text = Buffer.concat([decipher.update(file.subarray(textOffset)), decipher.final()]).toString('utf8');
    const store = JSON.parse(text) as Partial<CredentialStore> | null;
    return store && typeof store.credentials === 'object' && store.credentials ? (store as CredentialStore) : null;
  } catch {
    return null;
  }
}

export function encryptStore(store: CredentialStore, key: Buffer, salt: Buffer): Buffer {
  const header = Buffer.alloc(HEADER_SIZE);
  MAGIC_BYTES.copy(header);
  header.writeUInt32LE(0, FLAGS_OFFSET);
  salt.copy(header, SALT_OFFSET);
  // Two texts under one key and IV would give both away, so every write draws a new one.
  const iv = randomBytes(IV_SIZE);
  const cipher = createCipheriv('aes-256-gcm', key, iv, { authTagLength: AUTH_TAG_SIZE });
  const text = Buffer.concat([cipher.update(JSON.stringify(store), 'utf8'), cipher.final()]);
  return Buffer.concat([header, iv, cipher.getAuthTag(), text]);
}
