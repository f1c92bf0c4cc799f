import { createHash, X509Certificate } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { atomicWriteFileSync, readJsonFileSync } from '@velto/shared/utils/disk/files';
import { isRecord } from '@velto/shared/utils/is-record';
import { serverOf } from '@velto/shared/utils/network/server-of';
import { CONFIG_DIR } from '@velto/shared/utils/paths';

/** By origin, the keys of servers that are trusted although no authority vouches for them. */
export const SERVER_KEYS_FILE = join(CONFIG_DIR, 'browser', 'server-keys.json');

/** The origin as certificates know it. */
export const normalizeOriginForCert = (url: string): string => new URL(serverOf(url)).origin;

/** Without a key the server is forgotten. */
export function storeServerKey(file: string, origin: string, key: string | undefined): void {
  const known = readKnownKeys(file);
  if (known[origin] === key) return;
  mkdirSync(dirname(file), { recursive: true });
  atomicWriteFileSync(file, JSON.stringify({ ...known, [origin]: key }, null, 2));
}

/** The trust in a server ends with the last workspace on it. */
export function forgetServerKey(serverUrl: string, urlsInUse: string[]): void {
  const [origin, ...inUse] = [serverUrl, ...urlsInUse].map((url) => URL.canParse(url) && normalizeOriginForCert(url));
  if (origin && !inUse.includes(origin)) storeServerKey(SERVER_KEYS_FILE, origin, undefined);
}

/** SHA-256 of a certificate's public key, which a renewal usually keeps. */
export function keyOf(certificate: Buffer): string {
  const key = new X509Certificate(certificate).publicKey.export({ type: 'spki', format: 'der' });
  return createHash('sha256').update(key).digest('base64');
}

export function readKnownKeys(file: string): Record<string, unknown> {
  try {
    const known = readJsonFileSync(file);
    return isRecord(known) ? known : {};
  } catch {
    return {};
  }
}
