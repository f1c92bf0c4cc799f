import { isLoopbackHost } from '@velto/shared/utils/network/loopback';

export const isOnThisMachine = (url: string): boolean => isLoopbackHost(URL.parse(url)?.hostname);

/** Whether a token would cross a network in clear. A socket takes "http:" for "ws:". */
export const isClearOverNetwork = (url: string): boolean =>
  ['ws:', 'http:'].includes(URL.parse(url)?.protocol ?? '') && !isOnThisMachine(url);

/** A content policy can't name an IPv6 address, but a browser asks "localhost" at that one first. */
export function toPageAddress(url: string): string {
  const address = URL.parse(url);
  if (address?.hostname !== '[::1]' || !['ws:', 'http:'].includes(address.protocol)) return url;
  address.hostname = 'localhost';
  return address.href;
}
