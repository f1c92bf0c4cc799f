/**
 * Where an image finds a picture of a file on this machine, 256 pixels at most; loading fails when there is none.
 * A window keeps the picture for an hour, so give the file's time or size as `version` where it may change.
 */
export function thumbnailUrl(path: string, version?: number | string): string {
  const query = version === undefined ? '' : `?v=${encodeURIComponent(version)}`;
  return `thumbnail://thumb/${encodeURIComponent(path)}${query}`;
}
