/**
 * True when a text names exactly one entry of a folder. Slugs and kinds arrive from clients and files and are joined to
 * a folder before something is written or deleted there; ".." or a separator would reach beyond it.
 */
export function isPathSegment(text: unknown): text is string {
  return typeof text === 'string' && text !== '' && text !== '.' && text !== '..' && !/[/\\\0]/.test(text);
}

/**
 * Windows takes such a name for a device, whatever its ending. Node writes the file there all the same, and no other
 * program opens it; nor can git check it out.
 */
export const isDeviceName = (name: string): boolean => /^(?:con|prn|aux|nul|(?:com|lpt)\d) *(?:\.|$)/i.test(name);
