import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { isIP, type Socket } from 'node:net';
import { unescape } from 'node:querystring';
import { connect, type TLSSocket } from 'node:tls';
import { isLoopbackBaseUrl } from '@velto/shared/config/llm/llm-connections';
import { getUsedProxies } from '@velto/shared/config/proxy';
import type { UntrustedCertificate } from '@velto/shared/protocol/host';
import { chooseProxy } from '@velto/shared/utils/network/proxy-choice';
import { keyOf, normalizeOriginForCert, readKnownKeys, SERVER_KEYS_FILE, storeServerKey } from './server-key.ts';

const CONNECT_TIMEOUT_MS = 10_000;

export class UntrustedCertificateError extends Error {
  readonly certificate: UntrustedCertificate;

  constructor(reason: string, certificate: UntrustedCertificate) {
    super(`The server's certificate cannot be verified (${reason})`);
    this.certificate = certificate;
  }
}

/**
 * A line to a "wss:" server, through the user's proxy. It is handed out only when an authority vouches for the server
 * or the user has accepted its key: the token must not go to whoever answers under the server's name.
 * `acceptedFingerprint` is that of a certificate which the user has just been shown and trusts from now on.
 */
export async function openSecureSocket(serverUrl: string, acceptedFingerprint?: string): Promise<TLSSocket> {
  const address = new URL(normalizeOriginForCert(serverUrl));
  const proxy = proxyFor(address);
  const signal = AbortSignal.timeout(CONNECT_TIMEOUT_MS);
  const host = address.hostname.replace(/^\[|\]$/g, '');
  const socket = connect({
    host,
    port: Number(address.port || 443),
    socket: proxy && (await openTunnel(proxy, address, signal)),
    servername: isIP(host) ? undefined : host,
    rejectUnauthorized: false,
  });
  try {
    await once(socket, 'secureConnect', { signal });
    if (!socket.authorized) checkKey(socket, address.origin, acceptedFingerprint);
    return socket.setNoDelay();
  } catch (error) {
    socket.destroy();
    throw error;
  }
}

function checkKey(socket: TLSSocket, origin: string, acceptedFingerprint: string | undefined): void {
  const { raw, fingerprint256: fingerprint } = socket.getPeerCertificate();
  const key = keyOf(raw);
  const known = readKnownKeys(SERVER_KEYS_FILE)[origin];
  if (key === known) return;
  if (fingerprint === acceptedFingerprint) return storeServerKey(SERVER_KEYS_FILE, origin, key);
  throw new UntrustedCertificateError(String(socket.authorizationError), { fingerprint, hasChanged: Boolean(known) });
}

/** Undefined where the way is direct: this machine is none of a proxy's business, and only web proxies dig tunnels. */
export function proxyFor({ origin }: URL): URL | undefined {
  const proxies = getUsedProxies();
  if (!proxies || isLoopbackBaseUrl(origin)) return undefined;
  const proxy = URL.parse(chooseProxy(origin, proxies) ?? '');
  return proxy?.protocol.startsWith('http') ? proxy : undefined;
}

export async function openTunnel(proxy: URL, { hostname, port, protocol }: URL, signal: AbortSignal): Promise<Socket> {
  const target = `${hostname}:${port || (protocol === 'http:' ? 80 : 443)}`;
  const login = Buffer.from(`${unescape(proxy.username)}:${unescape(proxy.password)}`).toString('base64');
  const headers = { host: target, ...(proxy.username && { 'proxy-authorization': `Basic ${login}` }) };
  // Or the proxy's certificate would be held against the name in the header.
  const servername = isIP(proxy.hostname) ? '' : proxy.hostname;
  // Imported, they would load Node's whole web client at every start.
  const { request } = process.getBuiltinModule(proxy.protocol === 'https:' ? 'node:https' : 'node:http');
  const asking = request(proxy.origin, { method: 'CONNECT', path: target, headers, servername, agent: false }).end();
  try {
    const [{ statusCode }, tunnel] = (await once(asking, 'connect', { signal })) as [IncomingMessage, Socket];
    if (statusCode === 200) return tunnel;
    tunnel.destroy();
    throw new Error(`The proxy refused the connection (${statusCode})`);
  } catch (error) {
    asking.on('error', () => {}).destroy();
    throw error;
  }
}
