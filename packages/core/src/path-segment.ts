/**
 * True when a text names exactly one entry of a folder. Slugs and kinds arrive from clients and files and are joined to
 * a folder before something is written or deleted there; ".." or a separator would reach beyond it.
 */
export function isPathSegment(text: unknown): text is string {
  return typeof text === 'string' && text !== '' && text !== '.' && text !== '..' && !/[/\\\0]/.test(text);
}
