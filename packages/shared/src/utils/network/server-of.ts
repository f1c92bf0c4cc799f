/**
 * The server that an address leads to: whoever answers there reads what is sent to any of its paths. A socket belongs
 * to the web server on its port.
 */
export function serverOf(address: string): string {
  const url = URL.parse(address.trim().replace(/^ws(s?):/i, 'http$1:'));
  // Every address of an unknown scheme has the origin "null", and "localhost:8080" reads as one.
  return url && url.origin !== 'null' ? url.origin : address.trim();
}

/**
 * Whether a secret that was given for some addresses may be sent to all the others: only to the same servers, also
 * where one now encrypts.
 */
export function mayReceive(addresses: readonly string[], givenFor: readonly string[]): boolean {
  const known = new Set(givenFor.map(serverOf).flatMap((server) => [server, server.replace(/^http:/, 'https:')]));
  return addresses.every((address) => known.has(serverOf(address)));
}
