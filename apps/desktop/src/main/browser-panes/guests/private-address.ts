import { lookup } from 'node:dns/promises';
import { BlockList, isIP } from 'node:net';
import { networkInterfaces } from 'node:os';

const closed = new BlockList();
const NETWORKS = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
] as const;
/** The last two lead on to an IPv4 address, which may be any. */
const NETWORKS_6 = [
  ['::', 127],
  ['fc00::', 7],
  ['fe80::', 9],
  ['ff00::', 8],
  ['64:ff9b::', 16],
  ['2002::', 16],
] as const;
for (const [net, prefix] of NETWORKS) closed.addSubnet(net, prefix, 'ipv4');
for (const [net, prefix] of NETWORKS_6) closed.addSubnet(net, prefix, 'ipv6');

/** Of this machine or of the networks that it is in, where a stranger has no business. */
export function isPrivateAddress(address: string): boolean {
  const own = Object.values(networkInterfaces()).flatMap((entries) => entries ?? []);
  return closed.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4') || own.some((entry) => entry.address === address);
}

const nameOf = (host: string) => host.replace(/^\[|\]$/g, '').replace(/\.$/, '');

/** Where the host is; empty when its name leads nowhere. */
export async function addressesOf(host: string): Promise<string[]> {
  const name = nameOf(host);
  if (isIP(name)) return [name];
  const found = await lookup(name, { all: true }).catch(() => []);
  return found.map(({ address }) => address);
}

/** Also by its name alone: one that can't be looked up here may mean something to a proxy inside of the network. */
export async function isPrivateHost(host: string): Promise<boolean> {
  const name = nameOf(host);
  if (isIP(name)) return isPrivateAddress(name);
  if (!name.includes('.') || /\.(?:localhost|local|internal|lan|home|home\.arpa)$/i.test(name)) return true;
  return (await addressesOf(name)).some(isPrivateAddress);
}
