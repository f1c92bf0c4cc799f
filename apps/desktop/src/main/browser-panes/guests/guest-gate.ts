import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { ProxyRefusal, startLocalProxy } from '@velto/shared/utils/network/local-proxy';
import { openTunnel, proxyFor } from '../../host/remote/secure-socket.ts';
import { addressesOf, isPrivateAddress, isPrivateHost } from './private-address.ts';

const CONNECT_TIMEOUT_MS = 20_000;
const refusal = () =>
  new ProxyRefusal(403, 'The user has not allowed this server to open pages of this machine or of its network.');

/**
 * The only way out of the browser windows that a remote server uses. Here every request passes, be it a redirect, one of
 * a frame or of a script, and the address that is checked is the one that is connected to.
 */
export const startGuestGate = (mayReach: (host: string) => boolean): Promise<string> =>
  startLocalProxy({ openLine: (target) => openLine(target, mayReach(target.hostname)) });

async function openLine(target: URL, isAllowed: boolean): Promise<Socket> {
  const { hostname, protocol } = target;
  if (!isAllowed && (await isPrivateHost(hostname))) throw refusal();
  const signal = AbortSignal.timeout(CONNECT_TIMEOUT_MS);
  const proxy = proxyFor(target);
  if (proxy) return openTunnel(proxy, target, signal);
  const port = Number(target.port || (protocol === 'https:' ? 443 : 80));
  const addresses = await addressesOf(hostname);
  // Looked up once more, the name may lead elsewhere by now.
  if (!isAllowed && addresses.some(isPrivateAddress)) throw refusal();
  let failure: unknown = new Error(`${hostname} was not found`);
  for (const host of addresses) {
    const socket = connect({ host, port });
    try {
      await once(socket, 'connect', { signal });
      return socket;
    } catch (error) {
      socket.on('error', () => {}).destroy();
      failure = error;
    }
  }
  throw failure;
}
