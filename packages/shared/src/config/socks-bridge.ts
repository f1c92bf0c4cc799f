import { randomBytes } from 'node:crypto';
import { ProxyRefusal, startLocalProxy } from '../utils/network/local-proxy.ts';
import { connectBySocks, isSocks, ProxyLoginError } from '../utils/network/socks.ts';

/** The web proxy of ours that stands for a SOCKS proxy, by that one's address. */
const bridges = new Map<string, string>();

async function openLine(proxy: URL, { hostname, port, protocol }: URL) {
  try {
    return await connectBySocks(proxy, hostname, Number(port || (protocol === 'https:' ? 443 : 80)));
  } catch (error) {
    throw error instanceof ProxyLoginError ? new ProxyRefusal(407, error.message) : error;
  }
}

/** Agents, connectors and Node itself speak to web proxies only. */
export async function openSocksBridges(...addresses: (string | undefined)[]): Promise<void> {
  for (const address of addresses) {
    const proxy = isSocks(address) && URL.parse(address!);
    if (!proxy || bridges.has(address!)) continue;
    const password = randomBytes(24).toString('hex');
    bridges.set(address!, await startLocalProxy({ password, openLine: (target) => openLine(proxy, target) }));
  }
}

export const throughBridge = (address: string | undefined): string | undefined => bridges.get(address ?? '') ?? address;
