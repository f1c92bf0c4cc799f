/** The machine that would hear of it if this address were loaded; none for data, blobs and the window's own files. */
export function remoteHostOf(address: string): string | undefined {
  const url = URL.parse(address, location.href);
  return url?.host && url.origin !== location.origin ? url.host : undefined;
}
