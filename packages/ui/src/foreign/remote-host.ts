/** The machine that would hear of it if this address were loaded; none for data, blobs and the window's own files. */
export function remoteHostOf(address: string): string | undefined {
  const url = URL.parse(address, location.href);
  return url?.host && url.origin !== location.origin ? url.host : undefined;
}

/** In a style, or in an attribute that is read as one. What it refers to in its own document is not loaded. */
export const STYLE_THAT_LOADS = /\burl\((?!["']?#)|image-set\(|@import/i;
