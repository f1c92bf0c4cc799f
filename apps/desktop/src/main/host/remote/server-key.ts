import { createHash, X509Certificate } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isIP } from 'node:net';
import { connect } from 'node:tls';
import { atomicWriteFileSync, readJsonFileSync } from '@velto/shared/utils/disk/files';
import { isRecord } from '@velto/shared/utils/is-record';
import { serverOf } from '@velto/shared/utils/network/server-of';
import { CONFIG_DIR } from '@velto/shared/utils/paths';
import { mainLog } from '../../logger/index.ts';

const CONNECT_TIMEOUT_MS = 3000;

/** By origin, the keys of servers that are trusted although no authority vouches for them. */
export const SERVER_KEYS_FILE = join(CONFIG_DIR, 'browser', 'server-keys.json');

/** The origin as certificates know it. */
export const normalizeOriginForCert = (url: string): string => new URL(serverOf(url)).origin;

/**
 * The key of a remote server whose certificate no authority vouches for, so that windows can use it. The first key
 * seen is kept: whoever shows another one under the same name later gets neither windows nor token.
 */
export async function acceptedServerKey(serverUrl: string | undefined, file: string): Promise<string | undefined> {
  if (!serverUrl || !URL.canParse(serverUrl)) return undefined;
  const origin = normalizeOriginForCert(serverUrl);
  if (!origin.startsWith('https:')) return undefined;
  const key = await unvouchedKey(new URL(origin));
  if (!key) return undefined;
  const known = readKnownKeys(file);
  if (known[origin] && known[origin] !== key) {
    mainLog.error(`The certificate of ${origin} changed and is not accepted. If that is right, delete ${file}.`);
    return undefined;
  }
  if (!known[origin]) storeServerKey(file, origin, key);
  return key;
}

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

/** Nothing when the server's certificate is good anyway, or when nobody answers. */
function unvouchedKey({ hostname, port }: URL): Promise<string | undefined> {
  return new Promise((resolve) => {
    const host = hostname.replace(/^\[|\]$/g, '');
    const servername = isIP(host) ? undefined : host;
    const socket = connect({ host, port: Number(port || 443), servername, rejectUnauthorized: false }, () => {
      const certificate = socket.authorized ? null : socket.getPeerCertificate().raw;
      socket.destroy();
      resolve(certificate ? keyOf(certificate) : undefined);
    });
    socket.setTimeout(CONNECT_TIMEOUT_MS, () => socket.destroy());
    socket.on('error', () => resolve(undefined));
    socket.on('close', () => resolve(undefined));
  });
}
