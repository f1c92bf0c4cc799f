const CONTENT = /"content"\s*:\s*"([^"\\]*(?:\\.[^"\\]*)*)"/;
const TEXT_BLOCK = /"type"\s*:\s*"text"\s*,\s*"text"\s*:\s*"([^"\\]*(?:\\.[^"\\]*)*)"/;

/** The text of a stored message, as it stands in its line. */
export const contentOf = (rawLine: string): string | undefined => CONTENT.exec(rawLine)?.[1];

/** Near enough for a snippet, and much cheaper than parsing a long stored message. */
const unescape = (text: string) =>
  text
    .replaceAll(String.raw`\n`, ' ')
    .replaceAll(String.raw`\"`, '"')
    .replaceAll('\\\\', '\\');

const shorten = (text: string, length: number) => (text.length > length ? `${text.slice(0, length)}...` : text);

/** The part of `text` around the match; undefined when it is not there. */
function cutAround(text: string, matchText: string, length: number): string | undefined {
  const position = text.toLowerCase().indexOf(matchText.toLowerCase());
  if (position === -1) return undefined;
  const start = Math.max(0, position - Math.floor(length / 2));
  const end = Math.min(text.length, start + length);
  return `${start > 0 ? '...' : ''}${text.slice(start, end)}${end < text.length ? '...' : ''}`;
}

/** A few words around the match, cut from the stored line of a message. */
export function extractSnippetFast(rawLine: string, matchText: string, maxLength = 150): string {
  const content = contentOf(rawLine);
  if (content !== undefined) {
    const text = unescape(content);
    return cutAround(text, matchText, maxLength) ?? shorten(text, maxLength);
  }
  const block = TEXT_BLOCK.exec(rawLine)?.[1];
  if (block !== undefined) return shorten(unescape(block), maxLength);
  return cutAround(rawLine, matchText, maxLength)?.replaceAll(String.raw`\n`, ' ') ?? '';
}
