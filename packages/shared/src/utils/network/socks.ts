/*
 * Opens a connection to a SOCKS proxy and has it extended to a target host, in version 4 or 5 of
 * the protocol as the proxy's address says. connectBySocks connects, leaves the handshake to ask4
 * or ask5 and hands over the bare socket. Both read replies through take, which consumes exactly
 * the bytes asked for, so that what is left in the socket belongs to the target.
 */
import { once } from 'node:events';
import { connect, isIPv4, type Socket } from 'node:net';
import { unescape } from 'node:querystring';

const CONNECT_TIMEOUT_MS = 20_000;

/** The proxy wants another name or password. */
export class ProxyLoginError extends Error {}

async function take(socket: Socket, count: number, signal: AbortSignal): Promise<Buffer> {
  let bytes = Buffer.alloc(0);
  for (;;) {
    // All that is there: a stream that still holds something calls itself readable at once, again and again.
    const more = socket.read() as Buffer | null;
    if (more) bytes = Buffer.concat([bytes, more]);
    // Bytes past the count go back into the stream, for the next take or, if the target speaks
    // first, for the caller.
    if (bytes.length > count) socket.unshift(bytes.subarray(count));
    if (bytes.length >= count) return bytes.subarray(0, count);
    if (socket.readableEnded || socket.destroyed) throw new Error('The proxy closed the connection');
    if (!more) await Promise.race([once(socket, 'readable', { signal }), once(socket, 'end', { signal })]);
  }
}

const withLength = (text: string) => {
  const bytes = Buffer.from(text);
  return Buffer.concat([Buffer.of(bytes.length), bytes]);
};

/**
 * High byte first: 8080 becomes 31 and 144.
 */
const portBytes = (port: number) => Buffer.of(port >> 8, port & 255);

async function greet5(socket: Socket, { username, password }: URL, signal: AbortSignal): Promise<void> {
  // Version, number of methods, then the methods: 0 is no login, 2 is name and password, offered
  // only when the proxy's address has a username.
  socket.write(Buffer.from(username ? [5, 2, 0, 2] : [5, 1, 0]));
  const [, method] = await take(socket, 2, signal);
  if (method === 2) {
    // A URL keeps its login percent-encoded, while the proxy compares the plain text.
    socket.write(Buffer.concat([Buffer.of(1), ...[username, password].map((text) => withLength(unescape(text)))]));
    if ((await take(socket, 2, signal))[1] !== 0) throw new ProxyLoginError('The proxy refuses the password');
  } else if (method !== 0) {
    throw new ProxyLoginError('The proxy asks for a password');
  }
}

async function ask5(socket: Socket, proxy: URL, host: string, port: number, signal: AbortSignal): Promise<void> {
  await greet5(socket, proxy, signal);
  const address = isIPv4(host)
    ? Buffer.from([1, ...host.split('.').map(Number)])
    : Buffer.concat([Buffer.of(3), withLength(host)]);
  socket.write(Buffer.concat([Buffer.of(5, 1, 0), address, portBytes(port)]));
  const [, reply, , type] = await take(socket, 4, signal);
  if (reply !== 0) throw new Error(`The proxy cannot reach ${host} (${reply})`);
  // The reply ends with an address and a two-byte port that nobody needs, but left unread they
  // would pass for the target's first bytes. A name of 11 bytes takes one byte for its length,
  // then 13 more.
  const length = type === 3 ? (await take(socket, 1, signal))[0]! : type === 4 ? 16 : 4;
  await take(socket, length + 2, signal);
}

/** The proxy looks the name up: an address that begins with three zeros tells it so. */
async function ask4(socket: Socket, proxy: URL, host: string, port: number, signal: AbortSignal): Promise<void> {
  const address = isIPv4(host) ? host.split('.').map(Number) : [0, 0, 0, 1];
  const name = isIPv4(host) ? '' : `${host}\0`;
  const rest = Buffer.from(`${unescape(proxy.username)}\0${name}`);
  socket.write(Buffer.concat([Buffer.of(4, 1), portBytes(port), Buffer.from(address), rest]));
  const [, reply] = await take(socket, 8, signal);
  if (reply === 92 || reply === 93) throw new ProxyLoginError('The proxy refuses the user');
  if (reply !== 90) throw new Error(`The proxy cannot reach ${host} (${reply})`);
}

export const isSocks = (address: string | undefined): boolean => /^socks[45][ah]?:/i.test(address ?? '');

/** A line to the host and port by way of a SOCKS proxy. */
export async function connectBySocks(proxy: URL, host: string, port: number): Promise<Socket> {
  // One limit for connecting and handshake together, not for each step.
  const signal = AbortSignal.timeout(CONNECT_TIMEOUT_MS);
  const socket = connect({ host: proxy.hostname.replace(/^\[|\]$/g, ''), port: Number(proxy.port || 1080) });
  try {
    await once(socket, 'connect', { signal });
    const ask = proxy.protocol.startsWith('socks4') ? ask4 : ask5;
    await ask(socket, proxy, host.replace(/^\[|\]$/g, ''), port, signal);
    return socket;
  } catch (error) {
    // Without a listener, a late error on the abandoned socket would end the process.
    socket.on('error', () => {}).destroy();
    throw error;
  }
}
