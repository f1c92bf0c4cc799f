import { createHash, X509Certificate } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { isIP } from 'node:net';
import { connect } from 'node:tls';
import { atomicWriteFileSync, readJsonFileSync } from '@velto/shared/utils/files';
import { isRecord } from '@velto/shared/utils/is-record';
import { mainLog } from '../logger/index.ts';

const CONNECT_TIMEOUT_MS = 3000;

/** The origin as certificates know it: that of a WebSocket address is the one of its "https" twin. */
export function normalizeOriginForCert(url: string): string {
  return new URL(url.replace(/^ws(s?):/i, 'http$1:')).origin;
}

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
  if (!known[origin]) {
    mkdirSync(dirname(file), { recursive: true });
    atomicWriteFileSync(file, JSON.stringify({ ...known, [origin]: key }, null, 2));
  }
  return key;
}

function readKnownKeys(file: string): Record<string, unknown> {
  try {
    const known = readJsonFileSync(file);
    return isRecord(known) ? known : {};
  } catch {
    return {};
  }
}

/** SHA-256 of the server's public key; nothing when its certificate is good anyway, or when nobody answers. */
function unvouchedKey({ hostname, port }: URL): Promise<string | undefined> {
  return new Promise((resolve) => {
    const host = hostname.replace(/^\[|\]$/g, '');
    const servername = isIP(host) ? undefined : host;
    const socket = connect({ host, port: Number(port || 443), servername, rejectUnauthorized: false }, () => {
      const certificate = socket.authorized ? null : socket.getPeerCertificate().raw;
      socket.destroy();
      if (!certificate) return resolve(undefined);
      const key = new X509Certificate(certificate).publicKey.export({ type: 'spki', format: 'der' });
      resolve(createHash('sha256').update(key).digest('base64'));
    });
    socket.setTimeout(CONNECT_TIMEOUT_MS, () => socket.destroy());
    socket.on('error', () => resolve(undefined));
    socket.on('close', () => resolve(undefined));
  });
}
