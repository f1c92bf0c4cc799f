const PIECE = /[^]{1000}\S{0,200}\s*|[^]+/gu;

/**
 * For each line of a paragraph in Arabic, Hebrew or Hindi a browser goes through the rest of its text node: an hour's
 * transcript in one takes it many seconds. Drawn as several nodes it looks the same, and takes a moment.
 */
export const cutForLayout = (text: string): string[] => text.match(PIECE) ?? [];
